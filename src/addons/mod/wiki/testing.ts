/*
 * Names and actions that the wiki's tests share: ids of the practice site's wikis, locators for
 * what is on the screen, and short sequences such as filling in and saving the editor. The
 * locators are looked up anew at each use.
 */
import { page } from 'vitest/browser'
import { practiceSite } from '@/testing/practice-site'
import { button } from '@/testing/screens'

/**
 * Ids of course modules, which differ from wiki ids: the diary is module 133 but wiki 1.
 */
export const modules = { diary: 133, reports: 261, notebook: 262 }
export const diary = { subwikiid: 1, wikiid: 1, userid: 0, groupid: 0 }
/** The student's own notebook, which the site has not created yet. */
export const notebook = { subwikiid: 0, wikiid: 3, userid: 3, groupid: 1 }
export const pages = { ourPond: 11, frogs: 12 }

export const field = (name: string) => page.getByRole('textbox', { name, exact: true })
export const link = (name: string) => page.getByRole('link', { name, exact: true })
export const tab = (name: string) => page.getByRole('tab', { name })
export const heading = (name: string) => page.getByRole('heading', { name, level: 1, exact: true })

export async function chooseFromMenu(entry: string) {
  await button('Info').click()
  await page.getByRole('dialog', { name: 'Info' }).getByText(entry, { exact: true }).click()
}

export async function save(text: string, title?: string) {
  if (title) await field('Title of the new page').fill(title)
  await field('Content').fill(text)
  await button('Save').click()
}

/** The site's pages with a title, in any wiki. */
export async function pagesOnSite(title: string) {
  // Reads the practice site's own state, so the app's cached or waiting pages do not count.
  const { subwikis } = await practiceSite.state()
  return subwikis.flatMap(({ pages }) => pages).filter((each) => each.title === title)
}
