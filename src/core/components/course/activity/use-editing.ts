import { useView } from '@/kernel/navigation/view'
import { ignore } from '@/kernel/log'
import { useServices } from '@/kernel/vue'
import { qxCoreEventSyncBlocked } from '@/core/background/sync-block'
import { qxCoreDontShowError } from '@/core/constants'
import type { Attachment } from '@/core/files/attachments'
import { userConfirms } from '@/core/util-service/confirm'
import { promiseWorks } from '@/core/util/promises'
import { isSameJson } from '@/core/util/records'
import type { ActivitySync, SyncItem } from './sync/sync'

export interface EditedForm {
  /** Whether leaving would lose anything. A failure counts as yes. */
  hasChanged(): boolean | Promise<boolean>
  files?(): Attachment[]
}

interface HoldOptions {
  isInPlay?(): Promise<boolean>
  onSent?(): unknown
}

/** What every screen needs that saves a user's work. With a `form` it guards that against leaving. */
export function useEditing(form?: EditedForm) {
  const qx = useServices()
  const { $qxUtil: util, $qxSyncBlock: blocks } = qx
  const view = useView()
  const siteId = qx.$qxSite.getId()
  const releases: (() => void)[] = []
  /** Functions that block the held items again, after the form has given way to a synchronisation. */
  const blockers = new Set<() => void>()
  let isTouched = false
  if (form) {
    view.onDestroyed(view.visit.hold(confirmLeaving, () => mayHaveChanged(form)))
    const touch = () => {
      isTouched = true
      for (const block of blockers) block()
    }
    for (const type of ['input', 'click', 'drop']) {
      window.addEventListener(type, touch, { capture: true })
      view.onDestroyed(() => window.removeEventListener(type, touch, { capture: true }))
    }
  }
  let saving: Promise<boolean> | undefined
  let isDestroyed = false

  view.onDestroyed(async () => {
    isDestroyed = true
    const files = listFiles()
    // A save that is under way still needs its files, and no synchronisation may send its item meanwhile.
    if (saving) await saving
    for (const release of releases) release()
    qx.$qxFileUploaderHelper.clearTmpFiles(files)
  })

  function listFiles(): Attachment[] {
    return [...(form?.files?.() ?? [])]
  }

  /**
   * Whether the form may have changed, for a closing window, which cannot wait: a form that compares itself
   * asynchronously counts as changed once the user has done anything.
   */
  function mayHaveChanged(form: EditedForm): boolean {
    const outcome = form.hasChanged()
    if (typeof outcome === 'boolean') return outcome
    outcome.catch(ignore('compare the form'))
    return isTouched
  }

  async function hasChanged(): Promise<boolean> {
    const compare = async () => form?.hasChanged()
    return (await compare().catch(ignore('compare the form'))) !== false
  }

  async function confirmLeaving() {
    if (await hasChanged()) await util.showConfirm(qx.$qxLang.instant('qx.core.confirmcanceledit'))
  }

  /** Whether the input may be dropped while the screen stays, as by a refresh. Asks when it has changed. */
  async function mayDrop(): Promise<boolean> {
    return !(await hasChanged()) || userConfirms(qx, 'qx.core.confirmloss')
  }

  /**
   * Keeps synchronisations away from an item until the returned function is called or the screen goes. Read
   * the waiting record only after this: a running synchronisation may still send it.
   *
   * A form without changes gives way when another window has work to send. With `onSent` it also gives way in
   * its own window, and is then told to load again. `isInPlay` keeps the item for an attempt that has not
   * ended, even if its page has no changes.
   */
  async function hold<Item extends SyncItem, Extra>(
    sync: ActivitySync<Item, Extra>,
    item: Item,
    { isInPlay = async () => !form || hasChanged(), onSent }: HoldOptions = {},
  ) {
    const id = sync.idOf(item)
    const operation = [sync.component, id, crypto.randomUUID(), siteId] as const
    const block = () => blocks.blockOperation(...operation)
    const isIdle = async () => !saving && !(await isInPlay())
    const observer = qx.$qxEvents.on(qxCoreEventSyncBlocked, async ({ isHere, ...blocked }) => {
      const isMeant = isSameJson(blocked, { siteid: siteId, component: sync.component, id })
      // Without `onSent`, the form would still show work that its own window has sent, and saving it would
      // be refused.
      if (isMeant && (onSent || !isHere) && (await isIdle())) blocks.unblockOperation(...operation)
    })
    const stopListening = sync.onSynced(async ({ item: other, synced }) => {
      const isMeant = synced.siteId === siteId && sync.idOf(other) === id
      if (isMeant && onSent && (await isIdle())) await onSent()
    })
    const release = () => {
      observer.off()
      stopListening()
      blockers.delete(block)
      blocks.unblockOperation(...operation)
    }
    if (!isDestroyed) {
      block()
      blockers.add(block)
    }
    releases.push(release)
    await sync.waitForSync(sync.idOf(item), siteId)
    // Rejects if the user has left the screen or the account: a new attempt, for example, would begin unseen.
    const goesOn = !isDestroyed && qx.$qxSite.getId() === siteId
    return goesOn ? release : Promise.reject(qxCoreDontShowError)
  }

  /**
   * Runs a save behind "Sending", and shows its error, or else the language key `failure`. Resolves to
   * whether it succeeded; a second tap meanwhile does nothing and resolves to false.
   */
  async function save(work: () => Promise<unknown>, failure: string): Promise<boolean> {
    if (saving) return false
    const files = listFiles()
    saving = util.perform(work, failure, 'qx.core.sending')
    const isSaved = await saving
    saving = undefined
    if (isSaved) qx.$qxFileUploaderHelper.clearTmpFiles(files)
    return isSaved
  }

  /** Tells the user that work is saved, for screens that may not show it by themselves. */
  function tellSaved(isSent = true) {
    void util.showToast(isSent ? 'qx.core.success' : 'qx.core.datastoredoffline', true, 4000)
  }

  function isSure(): Promise<boolean> {
    return userConfirms(qx, 'qx.core.areyousure')
  }

  /** Asks, then runs the deletion of waiting work and shows its error. Resolves to whether it is gone. */
  async function discard(remove: () => Promise<unknown>): Promise<boolean> {
    const isConfirmed = await promiseWorks(
      util.confirmDelete(qx.$qxLang.instant('qx.core.areyousure')),
    )
    return isConfirmed && util.perform(remove, 'qx.core.error')
  }

  /**
   * Closes the form's own screen without the question, as after a save, and no other that the user
   * has opened since. Resolves to false in a detail pane, which stays.
   */
  function leave(): Promise<boolean> {
    return qx.$qxNavigation.close(view.visit)
  }

  return { hold, isSure, mayDrop, save, tellSaved, discard, leave }
}
