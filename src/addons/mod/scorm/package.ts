/*
 * Decides from the SCORM record alone whether its package can be played here and which file has to
 * be fetched for it. getScormFileList relies on whyUnsupported, so a refused package has no files.
 */
import type { ContentFile } from '@/core/filepool'
import type { Scorm } from './types'

export const getPackageUrl = (scorm: Scorm) => scorm.packageurl || scorm.reference || ''

/** The language key of the reason why a package cannot be played here, if there is one. */
export function whyUnsupported(scorm: Scorm): string | undefined {
  // A record without this flag counts as protected, and is refused.
  const { version, protectpackagedownloads: isProtected = true } = scorm
  const url = getPackageUrl(scorm)
  if (version !== 'SCORM_1.2') return 'qxa.mod_scorm.errorinvalidversion'
  if (isProtected) return 'qxa.mod_scorm.errornotdownloadable'
  // A URL that names the manifest is refused like a missing one.
  if (!url || url.includes('imsmanifest.xml')) return 'qxa.mod_scorm.errorpackagefile'
  return undefined
}

export function getScormFileList(scorm: Scorm): ContentFile[] {
  if (whyUnsupported(scorm) || scorm.warningmessage) return []
  const { reference: filename, packagesize: filesize } = scorm
  const fileurl = getPackageUrl(scorm)
  return [{ type: 'file', fileurl, filepath: '/', filename, filesize, timemodified: 0 }]
}
