import type { SyncRun } from '@/core/background/sync-run'
import { ActivitySync, type Synced } from '@/core/components/course/activity/sync/sync'
import { isBlank } from '@/core/text/markup'
import {
  failWrite,
  forDisplay,
  isRefusal,
  lookUpFirst,
  textOfFailure,
  toWriteFailure,
} from '@/core/util/failures'
import { findArrived, findLookAlikes } from './arrived'
import { qxaNotesAutomSyncedEvent, qxaNotesComponent, refusedNoteId } from './constants'
import type { OfflineNote } from './offline'
import type { NoteOutcome, NoteToSend } from './wire'

export const qxaModNotesSyncTime = 300000

function toNoteToSend({
  userid,
  publishstate,
  courseid,
  content,
  format,
}: OfflineNote): NoteToSend {
  return { userid, publishstate, courseid, text: content, format }
}

/** The notes about one course. */
interface CourseNotes {
  instance: number
}

/** Sends the notes that wait on the device, in one call for each course. */
export class NotesSync extends ActivitySync<CourseNotes> {
  override readonly component = qxaNotesComponent
  override readonly syncInterval = qxaModNotesSyncTime

  idOf({ instance }: CourseNotes): number {
    return instance
  }

  /** No time is stored, so that every scheduled run sends what waits. */
  override async setSyncTime(): Promise<void> {}

  /** Synchronises every course that has waiting notes, on one site or on all. */
  syncAllNotes(siteId?: string): Promise<void> {
    return this.syncAll(siteId)
  }

  syncNotesIfNeeded(courseId: number, siteId?: string): Promise<string[] | undefined> {
    return this.ifNeeded(courseId, siteId, () => this.syncNotes(courseId, siteId))
  }

  /** Sends a course's waiting notes. The warnings stay stored until a screen takes them. */
  async syncNotes(courseId: number, siteId?: string): Promise<string[]> {
    return (await this.sync({ instance: courseId }, { siteId })).warnings
  }

  protected async waitingItems(siteId: string): Promise<CourseNotes[]> {
    const notes = await this.qx.$qxaNotesOffline.getAllNotes(siteId)
    return notes.map(({ courseid }) => ({ instance: courseid }))
  }

  protected announce({ instance }: CourseNotes, { siteId, warnings }: Synced) {
    const data = { siteid: siteId, courseid: instance, warnings }
    this.qx.$qxEvents.triggerEverywhere(qxaNotesAutomSyncedEvent, data)
  }

  /** Reads the notes at once, so that those just sent can be seen offline. */
  protected override readAgain({ instance }: CourseNotes, siteId: string) {
    return this.qx.$qxaNotes.getNotes(instance, true, true, siteId)
  }

  protected async work({ instance: courseId }: CourseNotes, run: SyncRun): Promise<void> {
    const { $qxApp: app, $qxLang: language, $qxaNotes: notes, $qxaNotesOffline: offline } = this.qx
    const waiting = await offline.getNotesForCourse(courseId, run.siteId)
    if (!waiting.length) return
    if (!app.isOnline()) return language.translateAndReject('qx.core.networkerrormsg')
    const reading = notes.readOwn(courseId, run.siteId)
    const isTried = waiting.some(({ lookAlikes }) => lookAlikes)
    const onSite = await (isTried ? reading : lookUpFirst(reading))
    const arrived = onSite ? findArrived(waiting, onSite) : []
    // Removes the note even if its record has changed: notes cannot be edited, only `lookAlikes` can grow.
    const forget = async (note: OfflineNote) => {
      run.changed()
      await offline.store.remove(note, run.siteId)
    }
    for (const note of arrived) await forget(note)
    const site = await this.qx.$qxSitesManager.getSite(run.siteId)
    const due: OfflineNote[] = []
    const emptied: OfflineNote[] = []
    for (const note of waiting.filter((each) => !arrived.includes(each))) {
      const tried = { ...note, sent: await site.asSent(note.content) }
      if (isBlank(tried.sent)) {
        emptied.push(note)
        continue
      }
      // The attempt is noted before the call, so that it is known even after a lost answer or a crash.
      const noted = { ...tried, lookAlikes: onSite && findLookAlikes(tried, onSite) }
      // The user may have deleted the note meanwhile.
      if (await offline.store.noteAttempt(note, noted, run.siteId)) due.push(noted)
    }
    const outcomes = await this.#outcomesOf(due, run.siteId)
    for (const [index, { noteid, errormessage = '' }] of outcomes.entries()) {
      if (noteid === refusedNoteId) {
        const warning = await this.#warning(courseId, errormessage, run.siteId)
        await run.discard(offline.store, due[index], warning)
      } else {
        await forget(due[index])
      }
    }
    await offline.addLookAlikes(
      outcomes.map(({ noteid }) => noteid),
      run.siteId,
    )
    // One by one, since a note that the site cannot take would hold back the others in the same call.
    await run.send(offline.store, emptied, {
      send: (note) => notes.addNotesOnline([toNoteToSend(note)], run.siteId).catch(failWrite),
      warning: (_note, error) => error,
    })
  }

  /** A refusal of the whole call counts as a refusal of each note. */
  async #outcomesOf(notes: OfflineNote[], siteId: string): Promise<NoteOutcome[]> {
    try {
      return await this.qx.$qxaNotes.addNotesOnline(notes.map(toNoteToSend), siteId)
    } catch (failure) {
      // A refusal with advice may end, or the user can correct a note. So all of them go on waiting.
      if (!isRefusal(failure) || toWriteFailure(failure).advice) throw failure
      return notes.map(() => ({ noteid: refusedNoteId, errormessage: textOfFailure(failure) }))
    }
  }

  async #warning(courseId: number, error: string, siteId: string): Promise<string> {
    const reading = this.qx.$qxCourses.getUserCourse(courseId, true, siteId)
    const found = await forDisplay('name the course', reading)
    const course = found?.fullname || courseId
    return this.qx.$qxLang.instant('qxa.notes.warningnotenotsent', { course, error })
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaNotesSync: NotesSync
  }
}
