/*
 * Acts for one signed-in user during a step: it saves and discards work, and keeps `device.pieces`
 * in step with what became of it. Saves and discards both go through `record`, which settles what
 * the form was showing, adds the piece, and only then runs the action. The pieces stay on the
 * device for later steps, while the picked files and their contents belong to a single call of
 * `makeUser`.
 */
import { isProgrammingError } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import {
  filenameOfLocal,
  isOnlineAttachment,
  type Attachment,
  type PickedAttachment,
} from '@/core/files/attachments'
import { textOfFailure } from '@/core/util/failures'
import { pickedFile } from '../picked-file'
import type { Device } from './device'
import { contentOf } from './judge'
import { kindOf } from './kinds'
import { findGone } from './warnings'
import type { Piece, User, Work } from './kind'
import type { Account } from './protocol'
import type { Random } from './random'

const nameOf = (file: Attachment) =>
  isOnlineAttachment(file) ? file.filename : filenameOfLocal(file)

/** Whether this frame was removed, which ends the application. Its pending microtasks still run. */
export const isKilled = () => !window.frameElement

/**
 * Gives `false` while the frame exists, so `finally` passes the result on. Once the frame is gone
 * it gives a promise that never settles, so the code waiting in `record` never goes on to change
 * the outcome.
 */
const haltIfKilled = () => isKilled() && new Promise(() => {})

/**
 * The work from elsewhere that the user has seen. While a version of their own waits, the form shows that
 * version, so the user has seen only what was known when it was saved.
 */
async function findKnown(
  qx: Services,
  device: Device,
  {
    kind,
    account,
    slot,
    scope = slot,
    form,
  }: Pick<Piece, 'kind' | 'slot' | 'scope' | 'form'> & {
    account: Account
  },
): Promise<string[]> {
  const known = device.knownTo(account)
  if (!known.length || !scope || kindOf(kind).showsOthers) return known
  // A form, if given, decides alone. Otherwise the scopes are compared, with the slot standing in
  // for a missing scope on either side.
  const isSameForm = (piece: Piece) =>
    form ? piece.form === form : (piece.scope ?? piece.slot) === scope
  const earlier = device.pieces.findLast(
    (piece) =>
      piece.kind === kind &&
      piece.account === account &&
      !piece.isDiscard &&
      !piece.isUnmarked &&
      isSameForm(piece),
  )
  if (!earlier || earlier.hasLeft) return known
  // `hasLeft` is only set when warnings are taken, so a piece without it may have left since. The
  // database has the last word.
  const isGone = (await findGone(await qx.$qxSitesManager.getSiteDb(), [earlier])).length > 0
  return isGone ? known : earlier.knows
}

/** The signed-in user for one step, and the files that they have picked in it. */
export function makeUser(qx: Services, device: Device, kind: string, random: Random) {
  const siteId = qx.$qxSite.getId() ?? ''
  const userid = qx.$qxSite.getUserId() ?? 0
  const account = qx.$qxSite.getInfo()?.username as Account
  const picked: PickedAttachment[] = []
  const pickedContents = new Map<Attachment, string>()

  async function record(
    { hasShown = () => true, ...work }: Work,
    action: () => Promise<unknown>,
    isDiscard = false,
  ) {
    const files = (work.files ?? []).map(nameOf)
    const knows = hasShown() ? await findKnown(qx, device, { ...work, kind, account }) : []
    // Looking up what is known takes time, in which the frame can go. Nothing is recorded then,
    // and the action never starts.
    if (isKilled()) return false
    // The outcome starts as 'cut' and changes only after the action settles in a living frame, so
    // an interrupted save keeps it.
    const piece: Piece = { ...work, kind, account, userid, files, isDiscard, outcome: 'cut', knows }
    for (const file of work.files ?? []) {
      // Files that were not picked in this step have no entry here, so the piece gets no contents
      // for them.
      const content = pickedContents.get(file)
      if (content) piece.contents = { ...piece.contents, [nameOf(file)]: content }
    }
    device.pieces.push(piece)
    device.foreign.set(work.mark, new Set())
    const { mark, slot, data } = work
    // Drops a missing slot, and the `undefined` that `JSON.stringify` returns for the data of a
    // discard.
    const details = [slot && `in slot ${slot}`, JSON.stringify(data), ...files].filter(Boolean)
    device.note(`${isDiscard ? 'discards' : 'saves'} ${mark} ${details.join(' ')}`)
    device.onSave(piece)
    try {
      // Only a result of exactly `true` counts as sent. With any other result the piece is still
      // saved, but keeps what it knew.
      const isSent = (await action().finally(haltIfKilled)) === true
      if (isSent && kindOf(kind).isNewestValid) {
        piece.knows = device.pieces.filter((other) => other !== piece).map(({ mark }) => mark)
      }
      device.foreign.delete(work.mark)
      piece.outcome = 'saved'
      device.note(`${mark} is done`)
    } catch (failure) {
      device.foreign.delete(work.mark)
      if (isProgrammingError(failure)) console.error(failure)
      piece.outcome = 'failed'
      device.note(`${mark} fails: ${textOfFailure(failure)}`)
    }
    return piece.outcome === 'saved'
  }

  async function pick(name: string, content: string) {
    const file = await pickedFile(qx, name, content)
    picked.push(file)
    pickedContents.set(file, content)
    return file
  }

  async function pickFiles(max = 2) {
    const files: PickedAttachment[] = []
    for (let count = random.int(0, max); count > 0; count--) {
      const name = `${device.nextMark()}.txt`
      // A namesake starts with the same `contentOf(name)` but ends in a new mark instead of
      // "draft", so the two differ only in their contents.
      files.push(await pick(name, `${contentOf(name)}, draft`))
    }
    return files
  }

  function words() {
    // The fixed phrases can come up again in later work, whereas a text with a new mark does not
    // repeat.
    return random.chance(0.4)
      ? random.pick(['My photo', 'A walk :-)', 'See you 👍'])
      : `About ${device.nextMark()}`
  }

  const user: User = {
    qx,
    account,
    userid,
    siteId,
    random,
    // Filters anew at each read, so work saved earlier in the same step is included.
    get pieces() {
      return device.pieces.filter(
        (piece) => piece.kind === kind && piece.account === account && !piece.isDiscard,
      )
    },
    mark: () => device.nextMark(),
    words,
    pickFiles,
    pickNamesake: (of) => pick(nameOf(of), `${contentOf(nameOf(of))}, ${device.nextMark()}`),
    save: (work, save) => record(work, save),
    discard(slot, discard) {
      const warnsAt = { component: '', id: '' }
      return record({ mark: device.nextMark(), slot, data: undefined, warnsAt }, discard, true)
    },
  }
  return { user, picked }
}
