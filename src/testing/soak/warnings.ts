import type { Services } from '@/kernel/services'
import { qxCoreSynchronizationWarningsStore as store } from '@/core/background/sync-warnings'
import { qxCoreUnfinishedSavesStore, type UnfinishedSave } from '@/core/background/unfinished-saves'
import type { DBHandle } from '@/core/database'
import type { Device } from './device'
import type { Piece, Warning } from './kind'
import { kindOf } from './kinds'
import type { Account } from './protocol'

type StoredWarnings = Piece['warnsAt'] & { warnings: string[] }

/** Takes the stored warnings, as a screen would, and notes them on the work that they can be about. */
export async function takeWarnings(qx: Services, device: Device, account: Account) {
  const database = await qx.$qxSitesManager.getSiteDb(device.siteIds.get(account))
  const pieces = device.pieces.filter((piece) => piece.account === account && !piece.hasLeft)
  // Before the warnings: a record is removed after its warning was stored, so the warning is there by then.
  const gone = await findGone(database, pieces)
  for (const { component, id } of await database.getAll<StoredWarnings>(store)) {
    const taken = await database.modify<StoredWarnings>(store, [component, id], () => undefined)
    const warnings = taken?.warnings ?? []
    // Nothing was given up: the record only has warnings about work that still waits.
    if (!warnings.length) continue
    const text = warnings.join(' ')
    device.note(`${account} is warned at ${component} ${id}: ${text}`)
    for (const piece of pieces) {
      if (piece.warnsAt.component !== component || piece.warnsAt.id !== id) continue
      const causes = warnings.flatMap((each) => findCause(qx, device, piece, each) ?? [])
      // Keeps the earlier causes, since a warning can be about other work of the same item.
      piece.warning = { text, causes: [...(piece.warning?.causes ?? []), ...causes] }
    }
  }
  for (const piece of gone) piece.hasLeft = true
}

function findCause(
  qx: Services,
  device: Device,
  piece: Piece,
  text: string,
): Warning['causes'][number] | undefined {
  const { conflicts = [] } = kindOf(piece.kind)
  if (conflicts.some((key) => text.includes(qx.$qxLang.instant(key)))) return 'conflict'
  return device.wasJustRefused ? 'refusal' : undefined
}

/**
 * The pieces that no waiting record holds, nor the log of a save that a restart has cut. An unmarked piece
 * counts as held by any record of its kind.
 */
export async function findGone(database: DBHandle, pieces: Piece[]): Promise<Piece[]> {
  const gone: Piece[] = []
  const log = await database.getAll<UnfinishedSave>(qxCoreUnfinishedSavesStore)
  for (const [kind, ofKind] of Map.groupBy(pieces, ({ kind }) => kind)) {
    const names = kindOf(kind).stores
    const stores = await Promise.all(names.map((name) => database.getAll(name)))
    const logged = log.filter(({ change }) => names.includes(change.store))
    const waiting = [...stores.flat(), ...logged].map((record) => JSON.stringify(record))
    const isWaiting = ({ mark, isUnmarked }: Piece) =>
      waiting.some((record) => isUnmarked || record.includes(mark))
    gone.push(...ofKind.filter((piece) => !isWaiting(piece)))
  }
  return gone
}
