import { areaOf } from '../areas.ts'
import { filesIn } from './files.ts'
import { Refusal } from '../refusal.ts'
import { openSource } from './sources.ts'
import type { SiteState, StoredFile, User } from '../state.ts'

/* An upload lands in a draft area of its user. Functions take the files from there by the area's id. */

/** A function's `Call` will do. */
interface Caller {
  state: SiteState
  user: User
}

/** Zero or absent: no limit. */
interface Limits {
  maxFiles?: number
  /** Per file. */
  maxBytes?: number
}

export const draftArea = (user: User, id: number) => areaOf('user', user.id, `user/draft/${id}`)

export const privateArea = (user: User) => areaOf('user', user.id, 'user/private')

/** An id that nothing was uploaded to, or that is another user's, names an empty area. */
export function draftFiles({ state, user }: Caller, id: number): StoredFile[] {
  return filesIn(state, draftArea(user, id))
}

/**
 * Replaces the files of `area` with copies of a draft area's, so an empty draft empties it. A refusal
 * changes nothing.
 */
export function saveDraft(call: Caller, id: number, area: string, limits: Limits = {}) {
  const saved = draftFiles(call, id).map((file) => ({ ...file, area }))
  const { maxFiles, maxBytes } = limits
  if (maxFiles && saved.length > maxFiles) {
    throw new Refusal('maxfiles', `You can attach at most ${maxFiles} file(s).`)
  }
  const tooLarge = maxBytes && saved.find((file) => sizeOf([file]) > maxBytes)
  if (tooLarge) throw new Refusal('maxbytes', `The file ${tooLarge.name} is too large.`)
  call.state.files = [...call.state.files.filter((file) => file.area !== area), ...saved]
  return saved
}

/** Refuses a name that the draft area already has. */
export function addDraftFiles(caller: Caller, id: number, files: StoredFile[]): StoredFile[] {
  const taken = draftFiles(caller, id).map(({ name }) => name)
  const rejected = files.find(({ name }) => taken.includes(name))
  if (rejected) throw new Refusal('fileexists', `There is already a file named ${rejected.name}.`)
  caller.state.files.push(...files)
  return files
}

/** Adds files to the user's private ones, under free names and within the quota. */
export function addPrivateFiles({ state, user }: Caller, files: StoredFile[]): StoredFile[] {
  const area = privateArea(user)
  const { userquota } = state.settings
  if (userquota > 0 && sizeOf([...filesIn(state, area), ...files]) > userquota) {
    throw new Refusal('userquotalimit', 'You have reached your file quota limit.')
  }
  return files.map((file) => {
    const added = { ...file, area, name: freeName(filesIn(state, area), file) }
    state.files.push(added)
    return added
  })
}

function freeName(others: StoredFile[], { path, name: wanted }: StoredFile): string {
  const taken = others.filter((other) => other.path === path).map(({ name }) => name)
  const [, stem, extension] = wanted.match(/^(.+?)(\.\w+)?$/) ?? ['', wanted, '']
  let name = wanted
  for (let count = 1; taken.includes(name); count++) name = `${stem} (${count})${extension ?? ''}`
  return name
}

function sizeOf(files: StoredFile[]): number {
  return files.reduce((sum, { source }) => sum + openSource(source).size, 0)
}
