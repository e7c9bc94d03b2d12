import type { Services } from '@/kernel/services'
import { WaitingStore } from '@/core/background/waiting-store'
import type { StoreSchema } from '@/core/database'
import { indexesOn } from '@/core/database/schema'
import { deviceTime } from '@/core/util/times'
import { htmlFormat } from './constants'
import type { PublishState } from './wire'

export const qxaNotesOfflineNotesStore = 'qxa_notes_offline_notes'

export const offlineNotesSchema: StoreSchema = {
  name: qxaNotesOfflineNotesStore,
  keyPath: ['userid', 'content', 'created'],
  indexes: indexesOn('userid', 'courseid', 'publishstate', 'created'),
}

export interface OfflineNote {
  userid: number
  courseid: number
  publishstate: PublishState
  content: string
  format: number
  /** Seconds. */
  created: number
  lastmodified: number
  /**
   * Present once sending was tried, unless the site could not list its notes then: the ids of those with the same
   * text. If it has another one later, that is this note, and only the answer was lost.
   */
  lookAlikes?: number[]
  /** The text that was sent: some sites get it without emoji. Absent in records of earlier versions. */
  sent?: string
}

export function toOfflineNote(
  userid: number,
  courseid: number,
  publishstate: PublishState,
  content: string,
): OfflineNote {
  const created = Math.round(deviceTime() / 1000)
  const note = { userid, courseid, publishstate, content, format: htmlFormat }
  return { ...note, created, lastmodified: created }
}

/** The notes that wait on the device. */
export class NotesOffline {
  readonly store: WaitingStore<OfflineNote>

  constructor(qx: Services) {
    this.store = new WaitingStore(qx, offlineNotesSchema, { textsOf: ({ content }) => [content] })
  }

  async saveNote(
    userid: number,
    courseid: number,
    publishstate: PublishState,
    content: string,
    siteId?: string,
  ): Promise<void> {
    await this.store.put(toOfflineNote(userid, courseid, publishstate, content), siteId)
  }

  /** Keeps notes that were just created on the site from being taken for waiting ones with the same text. */
  async addLookAlikes(ids: number[], siteId?: string): Promise<void> {
    for (const note of await this.store.list({}, siteId)) {
      if (!note.lookAlikes) continue
      const lookAlikes = [...note.lookAlikes, ...ids]
      await this.store.replaceUnchanged(note, { ...note, lookAlikes }, siteId)
    }
  }

  async deleteNote(userid: number, content: string, created: number, siteId?: string) {
    const note = await this.store.find({ userid, content, created }, siteId)
    if (note) await this.store.remove(note, siteId)
  }

  /** One waiting note. Rejects, without a reason, if there is none. */
  async getNote(
    userid: number,
    content: string,
    created: number,
    siteId?: string,
  ): Promise<OfflineNote> {
    return (await this.store.find({ userid, content, created }, siteId)) ?? Promise.reject()
  }

  getAllNotes(siteId?: string): Promise<OfflineNote[]> {
    return this.store.list({}, siteId)
  }

  getNotesForCourse(courseid: number, siteId?: string): Promise<OfflineNote[]> {
    return this.store.list({ courseid }, siteId)
  }

  getNotesForUser(userid: number, siteId?: string): Promise<OfflineNote[]> {
    return this.store.list({ userid }, siteId)
  }

  getNotesWithPublishState(publishstate: PublishState, siteId?: string): Promise<OfflineNote[]> {
    return this.store.list({ publishstate }, siteId)
  }

  hasNotesForCourse(courseid: number, siteId?: string): Promise<boolean> {
    return this.store.has({ courseid }, siteId)
  }

  hasNotesForUser(userid: number, siteId?: string): Promise<boolean> {
    return this.store.has({ userid }, siteId)
  }

  hasNotesWithPublishState(publishstate: PublishState, siteId?: string): Promise<boolean> {
    return this.store.has({ publishstate }, siteId)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaNotesOffline: NotesOffline
  }
}
