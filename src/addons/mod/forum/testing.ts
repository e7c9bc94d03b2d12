/*
 * Drives the forum's forms through the page as a user would, and reads back from the practice site
 * what has arrived there. `post` fills in the form with `write` before it submits, so a form must
 * be open already.
 */
import { page } from 'vitest/browser'
import { practiceSite } from '@/testing/practice-site'
import { button, shownText } from '@/testing/screens'

export const modules = { fieldNotes: 131, lending: 139, debate: 212 }
export const fieldNotes = { cid: 2, forumid: 2, cmid: modules.fieldNotes }
/** Discussions of the field notes. The first post of "eggs" has the id 1. */
export const [eggs, temperatures] = [1, 4]

export const field = (name: string) => page.getByRole('textbox', { name, exact: true })
/**
 * The name matches as a substring, so several buttons can fit; the last one is taken.
 */
export const row = (subject: string) => page.getByRole('button', { name: subject }).last()

export async function write(text: { subject?: string; message: string }) {
  if (text.subject) await field('Subject').fill(text.subject)
  await field('Message').fill(text.message)
}

export async function post(text: { subject?: string; message: string }) {
  await write(text)
  await button('Post to forum').click()
}

export async function chooseFromMenu(entry: string) {
  await button('Info').click()
  await shownText(entry).click()
}

/** The site's posts that contain a text, with their discussion's group and their files' names. */
export async function postsOnSite(text: string, site = practiceSite) {
  const { discussions, files } = await site.state()
  // The slash before the id keeps ids apart: for post 4, an area ending in "forum/attachment/14"
  // does not match.
  const namesOf = (id: number) =>
    files.filter(({ area }) => area.endsWith(`forum/attachment/${id}`)).map(({ name }) => name)
  return discussions
    .flatMap(({ posts, groupid }) => posts.map((each) => ({ ...each, groupid })))
    .filter(({ message }) => message.includes(text))
    .map((each) => ({ ...each, files: namesOf(each.id).sort() }))
}
