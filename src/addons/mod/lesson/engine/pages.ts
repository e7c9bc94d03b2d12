import {
  LESSON_CLUSTERJUMP,
  LESSON_EOL,
  LESSON_NEXTPAGE,
  LESSON_PAGE_BRANCHTABLE,
  LESSON_PAGE_CLUSTER,
  LESSON_PAGE_ENDOFBRANCH,
  LESSON_PAGE_ENDOFCLUSTER,
  LESSON_RANDOMPAGE,
  LESSON_UNSEENBRANCHPAGE,
} from '../constants'
import type { Page, PageAnswer, PageEntry, PossibleJump } from '../wire'
import type { Jumps, PageIndex, Setting } from './types'

const forwardJumps = [
  LESSON_NEXTPAGE,
  LESSON_UNSEENBRANCHPAGE,
  LESSON_RANDOMPAGE,
  LESSON_CLUSTERJUMP,
  LESSON_EOL,
]
const endMarkers = [LESSON_PAGE_ENDOFCLUSTER, LESSON_PAGE_ENDOFBRANCH]

export function createPagesIndex(entries: PageEntry[]): PageIndex {
  return Object.fromEntries(entries.map(({ page }) => [page.id, page]))
}

/** The pages in lesson order from the given one on. A missing page or a cycle ends the walk. */
function chainFrom(pages: PageIndex, pageId = 0): Page[] {
  const chain = new Set<Page>()
  for (let page = pages[pageId]; page && !chain.has(page); page = pages[page.nextpageid]) {
    chain.add(page)
  }
  return [...chain]
}

/** The pages after one, up to the first of an ending type. */
function getSubpagesOf(pages: PageIndex, pageId: number, endTypes: number[]): Page[] {
  const following = chainFrom(pages, pages[pageId]?.nextpageid)
  const end = following.findIndex(({ qtype }) => endTypes.includes(qtype))
  return end < 0 ? following : following.slice(0, end)
}

/** Resolves a jump. Nothing is drawn at random here: the site did that when the jumps were read. */
export function getNewPageId(page: Page, jump: unknown, jumps: Jumps): number {
  const value = Number(jump) || 0
  const calculated = jumps[page.id]?.[value]?.calculatedjump
  if (calculated !== undefined) return calculated
  // The site has calculated only the jumps of answers, but running out of attempts leads on as well.
  if (value === LESSON_NEXTPAGE) return page.nextpageid || LESSON_EOL
  return value || page.id
}

/** Jumps to a question that has not been seen yet, and the pages among which the site draws it. */
const unseenJumps = new Map([
  [LESSON_CLUSTERJUMP, { start: LESSON_PAGE_CLUSTER, ends: [LESSON_PAGE_ENDOFCLUSTER] }],
  [
    LESSON_UNSEENBRANCHPAGE,
    { start: LESSON_PAGE_BRANCHTABLE, ends: [LESSON_PAGE_BRANCHTABLE, LESSON_PAGE_ENDOFBRANCH] },
  ],
])

/** Updates the jumps of one page to pass over what has been seen since the site calculated them. */
export function withoutSeen(pages: PageIndex, jumps: Jumps, page: Page, seenIds: number[]): Jumps {
  const seen = new Set(seenIds)
  const update = (jump: PossibleJump) => ({
    ...jump,
    calculatedjump: passOverSeen(pages, jumps, jump, seen),
  })
  const updated = Object.values(jumps[page.id] ?? {}).flatMap((jump) => (jump ? update(jump) : []))
  return { ...jumps, [page.id]: Object.fromEntries(updated.map((jump) => [jump.jumpto, jump])) }
}

function passOverSeen(pages: PageIndex, jumps: Jumps, jump: PossibleJump, seen: Set<number>) {
  const { pageid, jumpto, calculatedjump: target } = jump
  const entersCluster = pages[target]?.qtype === LESSON_PAGE_CLUSTER
  const kind = unseenJumps.get(entersCluster ? LESSON_CLUSTERJUMP : Number(jumpto))
  if (!kind) return target
  const partsOf = (start: Page) => getSubpagesOf(pages, start.id, kind.ends)
  const holds = (start: Page) => [start, ...partsOf(start)].some(({ id }) => id === Number(pageid))
  const start = entersCluster
    ? pages[target]
    : Object.values(pages).find((page) => page?.qtype === kind.start && holds(page))
  const parts = start ? partsOf(start) : []
  const isCurrent = entersCluster ? !parts.some(({ id }) => seen.has(id)) : !seen.has(target)
  if (!start || isCurrent) return target

  const unseen = parts.find(({ id }) => !seen.has(id))
  const end = pages[(parts.at(-1) ?? start).nextpageid]
  if (unseen) return unseen.id
  if (end?.qtype === LESSON_PAGE_BRANCHTABLE) return end.id
  const [exit] = Object.values(jumps[end?.id ?? 0] ?? {})
  return exit?.calculatedjump ?? (end?.nextpageid || LESSON_EOL)
}

function jumptoIsCorrect(pageId: number, jump: number | undefined, pages: PageIndex): boolean {
  if (!jump) return false
  if (forwardJumps.includes(Number(jump))) return true
  return getSubpagesOf(pages, pageId, []).some(({ id }) => id === Number(jump))
}

export function isAnswerCorrect(
  { lesson, pages }: Pick<Setting, 'lesson' | 'pages'>,
  pageId: number,
  answer: PageAnswer,
): boolean {
  return lesson.custom ? (answer.score ?? 0) > 0 : jumptoIsCorrect(pageId, answer.jumpto, pages)
}

/** The progress in percent. However many questions of a cluster were seen, they count as one page. */
export function calculateProgress(
  pages: PageIndex,
  firstPageId: number,
  viewedIds: number[],
): number {
  const viewed = new Set(viewedIds.map(Number))
  const valid = chainFrom(pages, firstPageId).filter(({ qtype }) => !endMarkers.includes(qtype))
  for (const cluster of valid.filter(({ qtype }) => qtype === LESSON_PAGE_CLUSTER)) {
    for (const { id } of getSubpagesOf(pages, cluster.id, [LESSON_PAGE_ENDOFCLUSTER])) {
      if (viewed.delete(id)) viewed.add(cluster.id)
    }
  }
  return valid.length ? Math.round((100 * viewed.size) / valid.length) : 0
}
