import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'

/** The URL of a documentation page, for a given release of the platform if there is one. */
export async function getDocsUrl(
  qx: Services,
  release?: string,
  page = 'Mobile_app',
): Promise<string> {
  const version = parseInt((release ?? '').slice(0, 3).replace('.', ''), 10)
  const folder = version >= 24 ? `${version}/` : ''
  const language = await qx.$qxLang
    .getCurrentLanguage()
    .catch(ignore('read the language', () => 'en'))
  return `${qx.qxCoreConfigConstants.docsurl}${folder}${language}/${page}`
}
