import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { ignore } from './log.ts'

/** What the main process needs of the build configuration. */
export interface Configuration {
  appId: string
  /** The program's display name. */
  name: string
  /** The custom URL scheme that launches the program. */
  scheme: string
  /** Root address of the documentation, with "/" at the end; empty when the build names none. */
  documentation: string
}

const defaults: Configuration = {
  appId: 'com.kelvra.variruzududa',
  name: 'Kelvra Desktop',
  scheme: 'variruzududa',
  documentation: '',
}

/** Reads `config.json` of the built page; missing values keep their defaults. */
export async function readConfiguration(pageFolder: string): Promise<Configuration> {
  const values = await readJson(join(pageFolder, 'config.json'))
  return {
    appId: values?.app_id || defaults.appId,
    name: values?.desktopappname || defaults.name,
    scheme: values?.customurlscheme || defaults.scheme,
    documentation: values?.docsurl || defaults.documentation,
  }
}

async function readJson(file: string): Promise<Record<string, string> | undefined> {
  try {
    return JSON.parse(await readFile(file, 'utf8'))
  } catch (error) {
    return ignore('read the configuration')(error)
  }
}
