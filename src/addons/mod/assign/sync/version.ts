import { md5 } from 'js-md5'
import type { Services } from '@/kernel/services'
import {
  hasFiles,
  identifyFiles,
  type FileIdentity,
} from '@/core/components/course/activity/sync/file-identity'
import {
  hasSameFiles,
  wordsAndPicturesOf,
} from '@/core/components/course/activity/sync/look-alikes'
import type { Attachment } from '@/core/files/attachments'
import {
  getSubmissionPluginAttachments,
  getSubmissionPluginText,
  type EditorData,
  type PluginData,
  type ShownSubmission,
} from '../plugins/plugins'
import { partsOfPlugins } from './offline'

/** What a submission says, as far as it is saved: its text, and its files by their content. */
export interface Version {
  text?: string
  files?: FileIdentity[]
}

/** Describes what is to be saved. Undefined if data of add-ons is among it, which cannot be compared. */
export async function toVersion(
  data: PluginData,
  files: Attachment[],
): Promise<Version | undefined> {
  const { [partsOfPlugins.onlinetext]: editor, [partsOfPlugins.file]: list, ...others } = data
  if (Object.keys(others).length || !(editor || list)) return undefined
  return {
    text: (editor as EditorData | undefined)?.text,
    files: list ? await identifyFiles(files) : undefined,
  }
}

/**
 * Whether a submission on the site has this text and these files. `textOf` gives what counts of a text, by default
 * not the markup, which the site may have cleaned.
 */
export async function says(
  qx: Services,
  siteId: string,
  { plugins }: ShownSubmission,
  version?: Version,
  textOf = wordsAndPicturesOf,
): Promise<boolean> {
  const { text, files } = version ?? {}
  const pluginOf = (type: string) => plugins.find((each) => each.type === type) ?? { type }
  const written = getSubmissionPluginText(pluginOf('onlinetext'), true)
  if (text !== undefined && textOf(written) !== textOf(text)) return false
  if (!files) return text !== undefined
  return hasFiles(qx, siteId, getSubmissionPluginAttachments(pluginOf('file')), files)
}

/** Whether a submission on the site has all of this text and these files, and maybe more. */
export async function includes(
  qx: Services,
  siteId: string,
  { plugins }: ShownSubmission,
  { text = '', files = [] }: Version,
): Promise<boolean> {
  const written = plugins.map((each) => getSubmissionPluginText(each, true)).join('')
  const found = plugins
    .flatMap(getSubmissionPluginAttachments)
    .filter((file) => files.some((each) => hasSameFiles([file], [each])))
  const hasText = wordsAndPicturesOf(written).includes(wordsAndPicturesOf(text))
  return hasText && hasFiles(qx, siteId, found, files)
}

/** Identifies all that the site shows of a submission's content, but not its status. */
export function digestOf({ plugins }: ShownSubmission): string {
  // The `false` keeps digests equal to those in stored records.
  return md5(JSON.stringify([plugins, false]))
}
