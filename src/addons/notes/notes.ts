import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { Save } from '@/core/components/course/activity/sync/save'
import { unfiltered } from '@/core/sites/calls/requests'
import type { Site } from '@/core/sites/site'
import type { PreSets } from '@/core/sites/types'
import { readBesideWaiting } from '@/core/util-service/beside-waiting'
import { failWrite, isGranted, lookUp, lookUpFirst, refuseWrite } from '@/core/util/failures'
import { copy } from '@/core/util/records'
import { findLookAlikes } from './arrived'
import { htmlFormat, refusedNoteId } from './constants'
import { toOfflineNote, type OfflineNote } from './offline'
import type { NoteLists, NoteOutcome, NoteToSend, PublishState, SiteNote } from './wire'

/** A note of the site, or one that waits on the device. */
export interface Note {
  userid: number
  content: string
  lastmodified: number
  offline?: boolean
  userfullname?: string
  userprofileimageurl?: string
}

const cacheKey = (courseId: number) => `qxaNotes:notes:${courseId}`

/** The notes that teachers write about the people of a course. */
export class Notes {
  constructor(private readonly qx: Services) {}

  /** Saves a note. Resolves to whether it was sent, rather than stored. Rejects with the site's refusal. */
  async addNote(
    userId: number,
    courseId: number,
    publishState: PublishState,
    noteText: string,
    siteId = this.qx.$qxSite.getId(),
  ): Promise<boolean> {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    const note = toOfflineNote(userId, courseId, publishState, noteText)
    const save: Save<OfflineNote, void> = {
      store: this.qx.$qxaNotesOffline.store,
      send: async (_upload, logAgain) => {
        const reading = site.inTime(this.readOwn(courseId, siteId))
        const onSite = await lookUpFirst(reading)
        note.sent = await site.asSent(noteText)
        if (onSite) note.lookAlikes = findLookAlikes(note, onSite)
        await logAgain()
        await this.addNoteOnline(userId, courseId, publishState, noteText, siteId)
      },
      toRecord: () => note,
    }
    return (await this.qx.$qxaNotesSync.sendOrKeep({ instance: courseId }, save, siteId)).sent
  }

  /** Sends a note without storing it. Rejects with a `WriteFailure`. */
  async addNoteOnline(
    userid: number,
    courseid: number,
    publishstate: PublishState,
    text: string,
    siteId = this.qx.$qxSite.getId(),
  ): Promise<void> {
    const note = { userid, publishstate, courseid, text, format: htmlFormat }
    const [outcome] = await this.addNotesOnline([note], siteId).catch(failWrite)
    if (outcome.noteid === refusedNoteId) return refuseWrite(outcome.errormessage)
    await this.qx.$qxaNotesOffline
      .addLookAlikes([outcome.noteid], siteId)
      .catch(ignore('tell the waiting notes from this one'))
  }

  /** Sends the notes in one call; resolves with an outcome for each, in the same order. */
  async addNotesOnline(notes?: NoteToSend[], siteId?: string): Promise<NoteOutcome[]> {
    if (!notes?.length) return []
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    const outcomes = await site.write(
      'core_notes_create_notes',
      { notes },
      { changes: ['qxaNotes'] },
    )
    // An answer that lacks the outcome of a note is neither a receipt nor a refusal.
    const isComplete = notes.every((_note, index) => outcomes[index]?.noteid !== undefined)
    return isComplete
      ? outcomes
      : this.qx.$qxLang.translateAndReject('qx.core.errorinvalidresponse')
  }

  /**
   * The notes that the user has written in a course, as the site has them now; undefined when the site
   * does not tell.
   */
  async readOwn(courseid: number, siteId?: string): Promise<NoteLists<SiteNote> | undefined> {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    const userId = site.getUserId()
    const ownOf = (notes?: SiteNote[]) =>
      notes?.filter(({ usermodified = userId }) => usermodified === userId)
    // Unfiltered, since display filters change words, and an arrived note would not be recognised.
    const lists = await lookUp(this.#readLists(site, courseid, true, unfiltered))
    return (
      lists && {
        sitenotes: ownOf(lists.sitenotes),
        coursenotes: ownOf(lists.coursenotes),
        personalnotes: ownOf(lists.personalnotes),
      }
    )
  }

  /** A course's notes. Unless `onlyOnline`, those that wait on the device lead their lists. */
  async getNotes(
    courseid: number,
    ignoreCache = false,
    onlyOnline = false,
    siteId?: string,
  ): Promise<NoteLists<Note>> {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    const reading = this.#readLists(site, courseid, ignoreCache)
    if (onlyOnline) return copy(await reading)
    const waiting = this.qx.$qxaNotesOffline.getNotesForCourse(courseid, site.getId())
    const lists: NoteLists<Note> = copy(await readBesideWaiting(this.qx, reading, waiting, {}))
    for (const note of await waiting) {
      const list = (lists[`${note.publishstate}notes`] ??= [])
      list.unshift({ ...note, offline: true })
    }
    return lists
  }

  /** Adds to each note the name and picture of the user that it is about. */
  async getNotesUserData(notes: Note[], courseId: number): Promise<Note[]> {
    const ids = notes.map(({ userid }) => userid)
    const users = await this.qx.$qxUser.getSummaries(ids, courseId)
    for (const note of notes) {
      const user = users.get(note.userid)
      note.userfullname =
        user?.fullname ?? this.qx.$qxLang.instant('qxa.notes.userwithid', { id: note.userid })
      note.userprofileimageurl = user?.profileimageurl
    }
    return notes
  }

  hasOfflineNote(notes?: Note[]): boolean {
    return !!notes?.some(({ offline }) => offline)
  }

  async invalidateNotes(courseId: number, siteId?: string): Promise<void> {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    await site.invalidateWsCacheForKey(cacheKey(courseId))
  }

  isPluginAddNoteEnabled(siteId?: string): Promise<boolean> {
    return this.#offers('core_notes_create_notes', siteId)
  }

  isPluginViewNotesEnabled(siteId?: string): Promise<boolean> {
    return this.#offers('core_notes_get_course_notes', siteId)
  }

  /**
   * Probes with a note about nobody. The site checks the permission first, so any answer means yes;
   * as a read, the answer is cached and also holds offline. Rejects while the site cannot tell.
   */
  async isPluginAddNoteEnabledForCourse(courseid: number, siteId?: string): Promise<boolean> {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    const probe = { userid: -1, publishstate: 'personal', courseid, text: '', format: htmlFormat }
    return isGranted(site.read('core_notes_create_notes', { notes: [probe] }))
  }

  isPluginViewNotesEnabledForCourse(courseId: number, siteId?: string): Promise<boolean> {
    return isGranted(this.getNotes(courseId, false, true, siteId))
  }

  #readLists(
    site: Site,
    courseid: number,
    ignoreCache: boolean,
    options?: PreSets,
  ): Promise<NoteLists<SiteNote>> {
    const preSets = {
      ...options,
      cacheKey: cacheKey(courseid),
      ...(ignoreCache && { getFromCache: false, emergencyCache: false }),
    }
    return site.read('core_notes_get_course_notes', { courseid }, preSets)
  }

  async #offers(method: string, siteId?: string): Promise<boolean> {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    return site.canUseAdvancedFeature('enablenotes', false) && site.wsAvailable(method)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaNotes: Notes
  }
}
