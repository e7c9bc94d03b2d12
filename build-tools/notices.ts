import { readdirSync, readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { Plugin } from 'vite'

const licenceFile = /^(licen[cs]e|copying)\b/i

/**
 * Emits `fileName` with the licence of every package that has code, fonts or images in the build.
 * (Vite's `build.license` knows no fonts.) `sharedLicences` maps a package without a licence file to
 * one of the same authors and licence that has it.
 */
export function notices(
  root: string,
  fileName: string,
  sharedLicences: Record<string, string>,
): Plugin {
  const modules = join(root, 'node_modules')

  function describe(folder: string): string {
    const { name, version, license } = JSON.parse(
      readFileSync(join(folder, 'package.json'), 'utf8'),
    )
    const licensed = name in sharedLicences ? join(modules, sharedLicences[name]) : folder
    const file = readdirSync(licensed).find((file) => licenceFile.test(file))
    if (!file) throw new Error(`${name} is in the build, but has no licence file.`)
    const text = readFileSync(join(licensed, file), 'utf8').trim()
    return `${name} ${version} (${license})\n\n${text}\n`
  }

  return {
    name: 'notices',
    apply: 'build',
    generateBundle: {
      order: 'post',
      handler(_options, bundle) {
        const sources = Object.values(bundle).flatMap((output) =>
          output.type === 'chunk' ? output.moduleIds : output.originalFileNames,
        )
        const folders = sources.flatMap((source) => findPackage(resolve(root, source)) ?? [])
        const texts = [...new Set(folders)].sort().map(describe)
        const source = texts.join(`\n${'-'.repeat(80)}\n\n`)
        this.emitFile({ type: 'asset', fileName, source })
      },
    },
  }
}

/** The folder of the package that a file belongs to. */
export function findPackage(file: string): string | undefined {
  return file.match(/^.*[\\/]node_modules[\\/](@[^\\/]+[\\/])?[^\\/]+/)?.[0]
}
