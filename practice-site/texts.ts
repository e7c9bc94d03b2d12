import type { PracticeSite } from './site.ts'

/** The placeholder for the URL of a text's file area. */
const filePlace = '@@PLUGINFILE@@'

export interface TextSettings {
  /** Off for texts that are going to be edited. */
  filter?: boolean
  rewriteUrls?: boolean
}

/** Prepares a stored text for its reader. */
export function showText(
  site: PracticeSite,
  stored = '',
  area = '',
  { filter = true, rewriteUrls = true }: TextSettings = {},
): string {
  const filtered = filter ? drawSmileys(linkAddresses(stored)) : stored
  return rewriteUrls
    ? filtered.replaceAll(filePlace, `${site.url}/webservice/pluginfile.php${area}`)
    : filtered
}

/* The display filters of the practice site. */

/** Addresses in running text become links. */
function linkAddresses(markup: string): string {
  return markup.replace(
    /(^|[\s>])(https?:\/\/[^\s<"]+[^\s<".,;:!?)])(?![^<]*<\/a>)/g,
    '$1<a href="$2">$2</a>',
  )
}

/** This one changes what a text says, so that no comparison can do without the unfiltered text. */
function drawSmileys(markup: string): string {
  return markup.replaceAll(':-)', '🙂')
}
