import type { OnlineAttachment } from '@/core/files/attachments'
import { replacePluginfileUrls, restorePluginfileUrls } from '@/core/text/plugin-files'
import type { Assignment, Plugin, PluginSubtype, Submission } from '../wire'

/** What the plug-ins of one save put together, each under keys of its own. */
export type PluginData = Record<string, unknown>

/** The values of a form's named controls. */
export type InputData = Record<string, unknown>

/** A text as the site takes it. */
export interface EditorData {
  text: string
  format: number
  /** The draft area of its embedded files. */
  itemid?: number
}

/** A submission of the site, or a placeholder that has only plug-ins. */
export type ShownSubmission = Partial<Submission> & { plugins: Plugin[] }

export function withPlugins(assign: Assignment, submission?: Submission): ShownSubmission {
  return {
    ...submission,
    plugins: submission?.plugins ?? getPluginsEnabled(assign, 'assignsubmission'),
  }
}

export function getPluginsEnabled({ configs }: Assignment, subtype: PluginSubtype): Plugin[] {
  return configs
    .filter((entry) => entry.subtype === subtype && entry.name === 'enabled')
    .filter(({ value }) => parseInt(value, 10) === 1)
    .map(({ plugin }) => ({ type: plugin }))
}

export function getPluginConfig(
  { configs }: Assignment,
  subtype: PluginSubtype,
  type: string,
): Record<string, string | undefined> {
  const entries = configs.filter((entry) => entry.subtype === subtype && entry.plugin === type)
  return Object.fromEntries(entries.map(({ name, value }) => [name, value]))
}

export function getSubmissionPluginAttachments({ fileareas = [] }: Plugin) {
  return fileareas
    .flatMap(({ files = [] }) => files)
    .map(({ filepath = '', ...file }) => ({
      ...file,
      filename: file.filename || filepath.replace(/^\//, ''),
    }))
}

/** A plug-in's text. With `keepUrls`, the placeholders of its embedded files stay as they are. */
export function getSubmissionPluginText(plugin: Plugin, keepUrls = false): string {
  const text = (plugin.editorfields ?? []).map(({ text }) => text).join('')
  return keepUrls ? text : withFileUrls(plugin, text)
}

/** What a student has handed in, apart from the parts of add-ons. */
export interface Content {
  text: string
  files: OnlineAttachment[]
}

export function contentOf({ plugins }: ShownSubmission): Content {
  const pluginOf = (type: string) => plugins.find((each) => each.type === type) ?? { type }
  return {
    text: getSubmissionPluginText(pluginOf('onlinetext'), true),
    files: getSubmissionPluginAttachments(pluginOf('file')),
  }
}

export function withFileUrls(plugin: Plugin, text: string): string {
  return replacePluginfileUrls(text, plugin.fileareas?.[0]?.files)
}

export function withPlaceholders(plugin: Plugin, text: string): string {
  return restorePluginfileUrls(text, plugin.fileareas?.[0]?.files)
}

/** Whether two texts are the same. Embedded files may have other addresses, and line breaks another form. */
export function isSameText(plugin: Plugin, a: string, b: string): boolean {
  const normalise = (text: string) => withPlaceholders(plugin, text).replace(/\r\n?/g, '\n')
  return normalise(a) === normalise(b)
}
