import type { StoredFile } from '../../../practice-site/state'
import type { Found, Piece } from './kind'
import type { Fate, Verdict } from './protocol'

export interface Evidence {
  /** All work of a history, oldest first. */
  pieces: Piece[]
  find(piece: Piece): Found[]
  /** The parameters of each call that the site acted on and whose answer never arrived. */
  unanswered: string[]
  /** The same for calls whose answer came just before the application was killed. */
  cutShort: string[]
}

/** The content of a picked file. */
export const contentOf = (name: string) => `The content of ${name}`

/** Decides whether any work was lost or doubled. */
export function judge({ pieces, find, unanswered, cutShort }: Evidence): Verdict {
  const verdict: Verdict = { problems: [], fates: [], excusedDoubles: 0 }
  const slots = Map.groupBy(pieces, ({ kind, slot, mark }) => `${kind} ${slot ?? mark}`)
  for (const [slot, versions] of slots) {
    const work = versions.filter(({ isDiscard }) => !isDiscard)
    const hasArrived = (piece: Piece) => find(piece).some((found) => hasFiles(found, piece))
    for (const piece of work) {
      const fate = fateOf(piece, versions.slice(versions.indexOf(piece) + 1), hasArrived)
      verdict.fates.push({ kind: piece.kind, fate })
      if (fate === 'lost') verdict.problems.push(describeLoss(piece, find(piece)))
    }
    const copies = new Set(work.flatMap(find).map(({ id }) => id)).size
    const excuses = unanswered.filter((call) => work.some(({ mark }) => call.includes(mark)))
    // Killed before it noted the answer, the application still lets the user edit the work. The
    // version that they replaced cannot be taken back.
    const outdated = work
      .slice(0, -1)
      .filter(
        ({ mark }) => mark !== work.at(-1)?.mark && cutShort.some((call) => call.includes(mark)),
      )
      .filter((piece) => find(piece).length === 1)
    if (copies > 1 + excuses.length + outdated.length)
      verdict.problems.push(`doubled: ${slot}, ${copies} times`)
    else if (copies > 1) verdict.excusedDoubles++
  }
  return verdict
}

/** A later version that failed or was cut replaces a piece only if it has reached the site. */
function fateOf(piece: Piece, later: Piece[], hasArrived: (piece: Piece) => boolean): Fate {
  if (hasArrived(piece)) return 'arrived'
  if (piece.outcome !== 'saved') return piece.outcome === 'cut' ? 'cut' : 'refused'
  const replaces = (next: Piece) =>
    next.outcome === 'saved' || (next.isDiscard ? next.outcome === 'cut' : hasArrived(next))
  if (later.some(replaces)) return 'replaced'
  const { cause } = piece.warning ?? {}
  if (!cause) return 'lost'
  return cause === 'conflict' ? 'conflict' : 'warned'
}

function hasFiles({ files = [] }: Found, piece: Piece): boolean {
  const names = files.filter((file) => isIntact(file, piece)).map(({ name }) => name)
  return names.toSorted().join('/') === piece.files.toSorted().join('/')
}

/** Only the content of picked files is known, and for one kept from an earlier version its start. */
function isIntact({ name, source }: StoredFile, { contents = {} }: Piece): boolean {
  const content = 'base64' in source ? atob(source.base64) : ''
  if (name in contents) return content === contents[name]
  return !/^w\d+x\.txt$/.test(name) || content.startsWith(contentOf(name))
}

function describeLoss(piece: Piece, [found]: Found[]): string {
  const { kind, mark, files, warning } = piece
  if (!found && warning) return `given up needlessly: ${kind} ${mark}, "${warning.text}"`
  if (!found) return `lost: ${kind} ${mark}`
  const names = (found.files ?? []).filter((file) => isIntact(file, piece)).map(({ name }) => name)
  return `wrong files: ${kind} ${mark} has [${names}] in place of [${files}]`
}
