import type { StoredFile } from '../../../practice-site/state'
import type { Found, Piece, SoakKind } from './kind'
import type { Fate, Verdict } from './protocol'

export interface Evidence {
  /** All work of a history, oldest first. */
  pieces: Piece[]
  find(piece: Piece): Found[]
  /**
   * The parameters of each call that the site acted on, but whose answer the application never got, or
   * got just before it was killed.
   */
  hidden: string[]
  rulesOf(kind: string): Pick<SoakKind, 'isFinal' | 'isNewestValid' | 'isOnceOnly'>
  /** Whether the application could not find out if the site has the piece. */
  wasBlind?(piece: Piece): boolean
}

/** How the content of a file begins, in all its versions. */
export const contentOf = (name: string) => `The content of ${name}`

/** Decides whether any work was lost or doubled. */
export function judge({ pieces, find: search, hidden, rulesOf, wasBlind }: Evidence): Verdict {
  const verdict: Verdict = { problems: [], fates: [], excusedDoubles: 0 }
  const find = dealOut(pieces, search)
  const hasArrived = (piece: Piece) =>
    find(piece).some((found) => isForeign(piece) || hasFiles(found, piece))
  const isHidden = (piece: Piece) => hidden.some((call) => call.includes(sentTextOf(piece)))
  /** How often a piece was sent without an answer. One call can carry several with the same words. */
  const countHidden = (piece: Piece) => hidden.join().split(sentTextOf(piece)).length - 1
  const bars = (piece: Piece) =>
    !!rulesOf(piece.kind).isOnceOnly && isHidden(piece) && hasArrived(piece)
  const reasonOf = (piece: Piece): Fate | undefined => {
    const { causes = [] } = piece.warning ?? {}
    const hasRival = () => pieces.some((other) => isRival(other, piece, bars))
    if (causes.includes('conflict') && hasRival()) return 'conflict'
    return causes.includes('refusal') ? 'warned' : undefined
  }
  // Whoever has replaced the piece on the site has seen it there, so it had arrived.
  const wasTaken = (piece: Piece) =>
    hasArrived(piece) ||
    (piece.outcome === 'cut' && !!reasonOf(piece)) ||
    pieces.some((other) => isForeign(other) && other.knows.includes(piece.mark))
  const mayReplace = (next: Piece, piece: Piece) =>
    next.knows.includes(piece.mark) || (!!rulesOf(next.kind).isNewestValid && isHidden(next))
  for (const [slot, versions] of Map.groupBy(pieces, slotOf)) {
    const work = versions.filter(({ isDiscard }) => !isDiscard)
    for (const piece of work) {
      const later = versions.slice(versions.indexOf(piece) + 1)
      const fate = fateOf(piece, later, { hasArrived, wasTaken, mayReplace, reasonOf })
      verdict.fates.push({ kind: piece.kind, fate })
      if (fate === 'lost') verdict.problems.push(describeLoss(piece, find(piece)))
    }
    const copies = new Set(work.flatMap(find).map(({ id }) => id)).size
    const countExcused = (piece: Piece): number => {
      if (wasBlind?.(piece)) return countHidden(piece)
      // The application cannot find a piece that somebody else has changed since, and sends it again.
      if (work.some((next) => isForeign(next) && next.knows.includes(piece.mark))) return 1
      // The user can save a new version without knowing that the last one has arrived. The site keeps both.
      const isFinal = !!rulesOf(piece.kind).isFinal && piece.mark !== work.at(-1)?.mark
      return Number(isFinal && find(piece).length === 1)
    }
    const excused = work.filter(isHidden).reduce((sum, piece) => sum + countExcused(piece), 0)
    if (copies > 1 + excused) verdict.problems.push(`doubled: ${slot}, ${copies} times`)
    else if (copies > 1) verdict.excusedDoubles++
  }
  return verdict
}

export const sentTextOf = ({ sentText, mark }: Piece) => sentText ?? mark
const isForeign = ({ account }: Piece) => account === 'elsewhere'
const slotOf = ({ kind, slot, mark }: Piece) => `${kind} ${slot ?? mark}`
const scopeOf = (piece: Piece) => slotOf({ ...piece, slot: piece.scope ?? piece.slot })

/**
 * Whether other work is a reason for a conflict with a piece, because the author of the piece did not know of
 * it: somebody else wrote it, or a restart or a lost answer has hidden that it was saved.
 */
function isRival(other: Piece, piece: Piece, bars: (other: Piece) => boolean): boolean {
  const isUnnoticed = isForeign(other) || other.outcome === 'cut' || bars(other)
  return isUnnoticed && !piece.knows.includes(other.mark) && scopeOf(other) === scopeOf(piece)
}

/** What `fateOf` has to know about a piece. */
interface Findings {
  hasArrived(piece: Piece): boolean
  /** Whether the site has taken it, even if its save was cut off. */
  wasTaken(piece: Piece): boolean
  /** Whether `next` may stand in the place of `piece` when one of them comes from elsewhere. */
  mayReplace(next: Piece, piece: Piece): boolean
  /** Why the piece was given up, if there was a good reason. */
  reasonOf(piece: Piece): Fate | undefined
}

/** What became of a piece. A later version that failed or was cut off replaces it only if it was taken. */
function fateOf(piece: Piece, later: Piece[], findings: Findings): Fate {
  const { hasArrived, wasTaken, mayReplace, reasonOf } = findings
  if (hasArrived(piece)) return 'arrived'
  if (piece.outcome !== 'saved') return piece.outcome === 'cut' ? 'cut' : 'refused'
  const replaces = (next: Piece) => {
    // Nobody can replace what they have not seen.
    if (isForeign(piece) || isForeign(next)) return mayReplace(next, piece)
    return next.outcome === 'saved' || (next.isDiscard ? next.outcome === 'cut' : wasTaken(next))
  }
  if (later.some(replaces)) return 'replaced'
  return reasonOf(piece) ?? 'lost'
}

/** Like `search`, but deals the site's records out among the pieces that have the same words. */
function dealOut(pieces: Piece[], search: Evidence['find']): Evidence['find'] {
  const dealt = new Map<Piece, Found[]>()
  const discarded = new Set(pieces.filter(({ isDiscard }) => isDiscard).map(slotOf))
  const alike = pieces.filter(({ words, isDiscard }) => words !== undefined && !isDiscard)
  const keyOf = ({ kind, account, words }: Piece) => `${kind} ${account} ${words}`
  for (const group of Map.groupBy(alike, keyOf).values()) {
    const found = search(group[0])
    const isOwed = (piece: Piece) =>
      piece.outcome === 'saved' && !piece.warning?.causes.length && !discarded.has(slotOf(piece))
    const inOrder = [...group.filter(isOwed), ...group.filter((piece) => !isOwed(piece))]
    for (const [index, piece] of inOrder.entries()) {
      const isLast = index === inOrder.length - 1
      dealt.set(piece, found.slice(index, isLast ? undefined : index + 1))
    }
  }
  return (piece) => dealt.get(piece) ?? search(piece)
}

function hasFiles({ files = [] }: Found, piece: Piece): boolean {
  const names = files.filter((file) => isIntact(file, piece)).map(({ name }) => name)
  return names.toSorted().join('/') === piece.files.toSorted().join('/')
}

/**
 * Compares what is known: all of a picked file's content, and the start of one kept from an earlier version.
 */
function isIntact({ name, source }: StoredFile, { contents = {} }: Piece): boolean {
  const content = 'base64' in source ? atob(source.base64) : ''
  if (name in contents) return content === contents[name]
  return !/^w\d+x\.txt$/.test(name) || content.startsWith(contentOf(name))
}

function describeLoss(piece: Piece, [found]: Found[]): string {
  const { kind, mark, files, warning } = piece
  if (isForeign(piece)) return `overwritten: ${kind} ${mark}, which came from elsewhere`
  if (!found && warning) return `given up needlessly: ${kind} ${mark}, "${warning.text}"`
  if (!found) return `lost: ${kind} ${mark}`
  const names = (found.files ?? []).filter((file) => isIntact(file, piece)).map(({ name }) => name)
  return `wrong files: ${kind} ${mark} has [${names}] in place of [${files}]`
}
