import { Refusal } from '../../refusal.ts'
import type { Page, Subwiki } from './content.ts'

const heading = /<h3>(.*?)<\/h3>/g

const query = (values: Record<string, string>) =>
  String(new URLSearchParams(values)).replaceAll('&', '&amp;')

/** Turns `[[Title]]` into a link to that page or to its creation, and gives each section an edit link. */
export function renderPage(siteUrl: string, subwiki: Subwiki, page: Page): string {
  const base = `${siteUrl}/mod/wiki`

  function pageLink(_match: string, title: string) {
    const target = subwiki.pages.find((each) => each.title === title)
    if (target) return `<a href="${base}/view.php?pageid=${target.id}">${title}</a>`
    const values = query({ swid: String(subwiki.id), title, action: 'new' })
    return `<a class="wiki_newentry" href="${base}/create.php?${values}">${title}</a>`
  }

  function withEditLink(_match: string, section: string) {
    const values = query({ pageid: String(page.id), section })
    return `<h3>${section} <a href="edit.php?${values}" class="wiki_edit_section">[edit]</a></h3>`
  }

  return page.content.replace(heading, withEditLink).replace(/\[\[(.+?)\]\]/g, pageLink)
}

/** A page's source around the text below one heading. Without a section the text is all of it. */
export function splitAtSection(content: string, section?: string) {
  if (!section) return { before: '', text: content, after: '' }
  const headings = [...content.matchAll(heading)]
  const index = headings.findIndex(([, title]) => title === section)
  if (index < 0) throw new Refusal('invalidsection', 'The page has no such section.')
  const start = headings[index].index + headings[index][0].length
  const end = headings.at(index + 1)?.index ?? content.length
  return {
    before: content.slice(0, start),
    text: content.slice(start, end),
    after: content.slice(end),
  }
}
