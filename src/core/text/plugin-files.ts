/** The site's placeholder for the base URL of a text's embedded files. */
export const pluginfilePlaceholder = '@@PLUGINFILE@@'

interface TextFile {
  url?: string
  fileurl?: string
}

/** The base URL of a text's embedded files; false when there are none. */
export function getTextPluginfileUrl(files: TextFile[] | undefined): string | false {
  const first = files?.[0]
  const url = first?.url || first?.fileurl
  if (!url) return false
  return url.slice(0, Math.max(url.lastIndexOf('/'), url.lastIndexOf('%2F')))
}

export function replacePluginfileUrls(text: string, files: TextFile[] | undefined): string {
  const base = getTextPluginfileUrl(files)
  return text && base ? text.replaceAll(pluginfilePlaceholder, () => base) : text
}

/** Undoes `replacePluginfileUrls` before a text goes back to the site. */
export function restorePluginfileUrls(text: string, files: TextFile[] | undefined): string {
  const base = getTextPluginfileUrl(files)
  return text && base ? text.replaceAll(base, () => pluginfilePlaceholder) : text
}
