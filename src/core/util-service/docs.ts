import type { Services } from '@/kernel/services'

/** The address of a page of the documentation, for a release of the platform when one is given. */
export async function getDocsUrl(
  qx: Services,
  release?: string,
  page = 'Mobile_app',
): Promise<string> {
  const version = parseInt((release ?? '').slice(0, 3).replace('.', ''), 10)
  const folder = version >= 24 ? `${version}/` : ''
  const language = await qx.$qxLang.getCurrentLanguage().catch(() => 'en')
  return `${qx.qxCoreConfigConstants.docsurl}${folder}${language}/${page}`
}
