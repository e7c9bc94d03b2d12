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
  contentOf,
  type Content,
  type EditorData,
  type PluginData,
  type ShownSubmission,
} from '../plugins/plugins'
import { partsOfPlugins } from './offline'

/** What a submission says, as far as it is saved: its text, and its files by their content. */
export interface Version {
  text?: string
  files?: FileIdentity[]
  /** The hashed parts of add-ons. They tell versions apart, but cannot be found on the site. */
  others?: string
}

/** Describes what is to be saved. Undefined if nothing of it can be found on the site. */
export async function toVersion(
  data: PluginData,
  files: Attachment[],
): Promise<Version | undefined> {
  const { [partsOfPlugins.onlinetext]: editor, [partsOfPlugins.file]: list, ...others } = data
  if (!(editor || list)) return undefined
  return {
    text: (editor as EditorData | undefined)?.text,
    files: list ? await identifyFiles(files) : undefined,
    ...(Object.keys(others).length && { others: md5(JSON.stringify(others)) }),
  }
}

/**
 * Whether a submission on the site has this text and these files. `textOf` gives what counts of a text, by default
 * not the markup, which the site may have cleaned.
 */
export async function says(
  qx: Services,
  siteId: string,
  shown: ShownSubmission,
  { text, files }: Version = {},
  textOf = wordsAndPicturesOf,
): Promise<boolean> {
  const site = contentOf(shown)
  if (text !== undefined && textOf(site.text) !== textOf(text)) return false
  return files ? hasFiles(qx, siteId, site.files, files) : text !== undefined
}

/**
 * Whether somebody has only added to this version on the site. If something is there that its user had `seen` and
 * then removed, the version has never arrived.
 */
export async function isContinued(
  qx: Services,
  siteId: string,
  shown: ShownSubmission,
  { text = '', files = [] }: Version,
  seen: Content = { text: '', files: [] },
): Promise<boolean> {
  const site = contentOf(shown)
  const isIn = (list: { filename: string }[]) => (file: { filename: string }) =>
    list.some((each) => hasSameFiles([each], [file]))
  const removed = seen.files.filter((file) => !isIn(files)(file))
  const [onSite, own, before] = [site.text, text, seen.text].map(wordsAndPicturesOf)
  const hasRemoved =
    site.files.some(isIn(removed)) || (!own.includes(before) && onSite.includes(before))
  if (hasRemoved || !onSite.includes(own)) return false
  return hasFiles(qx, siteId, site.files.filter(isIn(files)), files)
}

/** Identifies all that the site shows of a submission's content, but not its status. */
export function digestOf({ plugins }: ShownSubmission): string {
  // The `false` keeps digests equal to those in stored records.
  return md5(JSON.stringify([plugins, false]))
}
