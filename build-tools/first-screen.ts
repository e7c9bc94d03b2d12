import type { Plugin, Rolldown } from 'vite'

type Chunk = Rolldown.OutputChunk & { viteMetadata?: { importedCss: Set<string> } }

/**
 * Lets the browser fetch what a signed-in user's first screen needs beside the entry, with its style sheets.
 * Else it learns of these chunks only when the entry has run and has restored the session.
 */
export function firstScreen(chunkNames: string[]): Plugin {
  return {
    name: 'first-screen',
    apply: 'build',
    transformIndexHtml: {
      order: 'post',
      handler(html, { path, bundle = {} }) {
        if (path !== '/index.html') return
        const chunks = Object.values(bundle).filter(
          (output): output is Chunk => output.type === 'chunk',
        )
        const needed = new Set(chunks.filter(({ name }) => chunkNames.includes(name)))
        if (needed.size < chunkNames.length) throw new Error(`A chunk is missing: ${chunkNames}.`)
        // A set also visits what is added meanwhile.
        for (const { imports } of needed) {
          for (const chunk of chunks) if (imports.includes(chunk.fileName)) needed.add(chunk)
        }
        const scripts = [...needed].map(({ fileName }) => fileName)
        const sheets = [...needed].flatMap(({ viteMetadata }) => [
          ...(viteMetadata?.importedCss ?? []),
        ])
        const link = (file: string, attrs: Record<string, string>) => ({
          tag: 'link',
          attrs: { ...attrs, crossorigin: true, href: `./${file}` },
          injectTo: 'head' as const,
        })
        return [
          ...scripts.map((file) => link(file, { rel: 'modulepreload' })),
          ...sheets.map((file) => link(file, { rel: 'preload', as: 'style' })),
        ].filter(({ attrs }) => !html.includes(attrs.href))
      },
    },
  }
}
