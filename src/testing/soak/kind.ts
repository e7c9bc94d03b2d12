import type { Services } from '@/kernel/services'
import type { Answer } from '@/core/sites/wire'
import type { Attachment, PickedAttachment } from '@/core/files/attachments'
import type { SiteState, StoredFile } from '../../../practice-site/state'
import type { Changes } from '../practice-site'
import type { Account } from './protocol'
import type { Random } from './random'

export type { Account, SiteState }

/**
 * One kind of work that can wait, for the soak test. A feature's `soak.ts` exports a list of them as
 * its default. The code runs in the application's frame and dies with it at a restart, so it keeps
 * nothing in variables. `Data` is plain data about one piece of work, for `find`.
 */
export interface SoakKind<Data = unknown> {
  /** One word, for `--kinds` and the totals. */
  name: string
  /** Who does this work; both when absent. */
  accounts?: Account[]
  /** The site's functions that take the work. Faults aim at them. */
  writes: string[]
  /** Functions of the site that the work can do without. Some histories are played on a site without them. */
  optional?: string[]
  /**
   * Whether an attempt has arrived can only be told by what the site had before the first one. If the site failed
   * to show that, the work may be there twice.
   */
  needsFirstLook?: boolean
  /** The stores that must be empty once everything is synchronised. */
  stores: string[]
  /**
   * The language keys of its reasons for giving work up because the site has moved on. They excuse a
   * loss only where somebody else has written. Any other warning excuses it only if the site has just
   * refused something.
   */
  conflicts?: string[]
  /** The site cannot change such work. After a lost answer, an edit may stand beside the earlier version. */
  isFinal?: boolean
  /** The form shows what others have written, rather than a waiting version in conflict with it. */
  showsOthers?: boolean
  /**
   * What users send replaces what they have sent from elsewhere, even if they had not seen that. The save of
   * such work resolves with true if it was sent.
   */
  isNewestValid?: boolean
  /** Whether an answer of the site shows a piece of work that has no text to hold its mark. */
  showsUnmarked?(piece: Piece<Data>, called: string, parameters: URLSearchParams): boolean
  /** The site takes such work once, so it may refuse an edit if an earlier version has arrived unnoticed. */
  isOnceOnly?: boolean
  /** Changes the site before the history begins. */
  arrange?(state: SiteState, random: Random): Changes<SiteState>
  /** Downloads what the work needs. Runs once for each account, while the site is healthy. */
  prepare?(user: User<Data>): Promise<unknown>
  /**
   * Does what a user would on one visit, through the services that the screens call. Every save goes
   * through `user.save`. A rejection is a screen that did not load; an `Error` fails the history.
   */
  act(user: User<Data>): Promise<unknown>
  /**
   * Changes what `act` may be working on, as the user on another device or as somebody else. Every write
   * goes through `writer.write`, and must still be there when the device has synchronised.
   */
  elsewhere?(writer: Writer<Data>, state: SiteState): Promise<unknown>
  /** Runs at the end, while the site is healthy: for work that needs the user, such as a password. */
  finish?(user: User<Data>): Promise<unknown>
  /** Every record on the site that holds the piece now. */
  find(piece: Piece<Data>, state: SiteState): Found[]
  /** Describes what is left on the device outside `stores`. Files are checked for every kind. */
  leftovers?(user: User<Data>): Promise<string[]>
}

/** The signed-in user, during one step of a history. */
export interface User<Data = unknown> {
  qx: Services
  account: Account
  userid: number
  siteId: string
  random: Random
  /** This user's earlier pieces of this kind, oldest first. */
  pieces: Piece<Data>[]
  /** A few words, in part those of other work. */
  words(): string
  /** A word such as "w17x" that is unique in the history and part of no other mark. */
  mark(): string
  /** Picks up to `max` new files, perhaps none. They are cleared after the step, as a form's are. */
  pickFiles(max?: number): Promise<PickedAttachment[]>
  /** Picks a file with the name of another and different content. */
  pickNamesake(of: Attachment): Promise<PickedAttachment>
  /**
   * Records a piece of work and saves it. Resolves to false when `save` rejects: the user is shown the
   * failure. So `save` must reject exactly when the screen would report one.
   */
  save(work: Work<Data>, save: () => Promise<unknown>): Promise<boolean>
  /** The user deletes the waiting work of a slot, which then need not arrive. */
  discard(slot: string, discard: () => Promise<unknown>): Promise<boolean>
}

/** Somebody who reaches the site without the application, and sees only what is there. */
export interface Writer<Data = unknown> {
  random: Random
  /** The device's work of this kind, oldest first. */
  pieces: Piece<Data>[]
  mark(): string
  /** Signs somebody in, and resolves with the site's functions as that user may call them. */
  signIn(username: string): Promise<SiteCaller>
  /** Records a piece of work, with its files, unless the site refuses it; `save` rejects then. */
  write(
    by: SiteCaller,
    work: Omit<Work<Data>, 'files'> & Pick<Piece, 'contents'>,
    save: () => Promise<unknown>,
  ): Promise<void>
}

export interface SiteCaller {
  userid: number
  call<Name extends string>(name: Name, parameters: object): Promise<Answer<Name>>
  /** Uploads files, by name, and resolves with the id of their draft area. */
  upload(contents: Record<string, string>): Promise<number>
}

export interface Work<Data = unknown> {
  /** From `user.mark()`. Put it into the text: it also tells which requests carried the work. */
  mark: string
  /** The work has no text, so its waiting record does not hold the mark. */
  isUnmarked?: boolean
  /** Whether the form has shown what came from elsewhere. By default it has, once any answer did. */
  hasShown?(): boolean
  /** The device does not keep it, so it is not saved before the site has answered. */
  needsSite?: boolean
  data: Data
  /** All attachments that the site must end up with, also those kept from an earlier version. */
  files?: Attachment[]
  /**
   * Pieces of one kind and slot replace each other, as the versions of an edited post do. Both
   * accounts share the slots, so put the user's id into one that is personal.
   */
  slot?: string
  /** Names a group of slots: somebody else's change to one may cause conflicts in all. Default: the slot. */
  scope?: string
  /** Names the form, if the scope has several. A waiting version hides only in its own form what the site has. */
  form?: string
  /**
   * The plain text, if other pieces may read the same, so that `find` returns the same records for all of
   * them. The judge then deals these records out among the pieces.
   */
  words?: string
  /** A text by which its requests are recognised, if they do not contain the mark. */
  sentText?: string
  /** Where a synchronisation stores its warning when it gives this work up. */
  warnsAt: { component: string; id: string | number }
}

export interface Piece<Data = unknown> extends Omit<Work<Data>, 'files' | 'hasShown'> {
  kind: string
  /** Whose device it was written on, or "elsewhere". */
  account: Account | 'elsewhere'
  userid: number
  /** The attachments' names. */
  files: string[]
  /** The contents of the files that were just picked, or that came from elsewhere, by name. */
  contents?: Record<string, string>
  /** "cut" until the save reports something, and so for ever when a restart ends it. */
  outcome: 'cut' | 'saved' | 'failed'
  /** The marks of the work from elsewhere that its author had seen when saving it. */
  knows: string[]
  /** The piece stands for a call of `user.discard`, and is not looked for on the site. */
  isDiscard?: boolean
  /** The piece no longer waits on the device, so a later warning is about other work. */
  hasLeft?: boolean
  /** A warning that was stored at `warnsAt` while the piece waited. */
  warning?: Warning
}

export interface Warning {
  text: string
  /** Empty when work was given up for no good reason, such as a broken connection. */
  causes: ('refusal' | 'conflict')[]
}

export interface Found {
  /** Names the site's record. Two records for one piece, or for one slot, are a double. */
  id: string | number
  /** The record's attachments; see `filesAt`. */
  files?: StoredFile[]
}

/** The site's files whose area ends like this, such as "mod_forum/attachment/12". */
export function filesAt(state: SiteState, areaEnd: string): StoredFile[] {
  return state.files.filter(({ area }) => area.endsWith(areaEnd))
}
