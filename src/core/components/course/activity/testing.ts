/*
 * Queues essays in a store and sends them, and registers that service as an activity with its own
 * row title and links. A hand-in gives `sendOrKeep` two routes: upload and write at once, or copy
 * the files into a record. A synchronisation lists the waiting records and sends their stored
 * files. Both routes end in the same private write, which takes a draft id.
 */
import type { SyncRun } from '@/core/background/sync-run'
import { WaitingStore } from '@/core/background/waiting-store'
import type { Attachment, StoredFiles } from '@/core/files/attachments'
import { failWrite } from '@/core/util/failures'
import { defineActivity } from './define'
import type { Save, Shown } from './sync/save'
import { ActivitySync, type SyncItem } from './sync/sync'

/* The smallest activity with attachments. Handing in adds the files to the user's private ones. */

interface Essay {
  id: number
  files: StoredFiles
}

export const handInFunction = 'core_user_add_user_private_files'

const schema = { name: 'essays', keyPath: 'id' }
/**
 * Id 3 gives `essays/3`, relative to the site's folder. Storing, restoring and sending must all
 * use this path, or the copied files are not found.
 */
const folderOf = ({ id }: Pick<Essay, 'id'>) => `essays/${id}`

export class EssaySync extends ActivitySync<SyncItem> {
  override readonly component = 'qxaModEssay'
  protected override readonly moduleName = 'assign'
  protected override readonly filesFolder = 'essays'
  readonly essays = new WaitingStore<Essay>(this.qx, schema, {
    folderOf,
    filesOf: (essay) => [{ folder: folderOf(essay), files: essay.files }],
  })
  /**
   * Collects instance ids in call order, repeats included; nothing else is invalidated.
   */
  readonly invalidated: number[] = []

  idOf({ instance }: SyncItem) {
    return instance
  }

  /**
   * Calls that omit `id` share the key 1, so they concern the same waiting record.
   */
  handIn(files: Attachment[], waits?: Save<Essay, unknown>['waits'], id = 1, shown?: Shown<Essay>) {
    const save: Save<Essay, unknown> = {
      store: this.essays,
      replaces: { id },
      shown,
      waits,
      send: async (upload) => this.#write(await upload(files)),
      toRecord: async (copyFiles) => ({ id, files: await copyFiles(folderOf({ id }), files) }),
    }
    return this.sendOrKeep({ instance: id }, save)
  }

  /** The files of the waiting essay, as an editor would get them. */
  async waitingFiles(id = 1): Promise<Attachment[]> {
    const essay = await this.essays.find({ id })
    // Files gone from the device are left out, so the list can be shorter than the record's.
    return essay ? this.files().restore(folderOf(essay), essay.files) : []
  }

  protected async waitingItems(siteId: string) {
    return (await this.essays.list({}, siteId)).map(({ id }) => ({ instance: id }))
  }

  protected async work({ instance }: SyncItem, run: SyncRun) {
    // Rejects if a stored file is gone, so the write below is never reached with an incomplete
    // draft. The run's site is passed on because it need not be the current one.
    const upload = (essay: Essay) =>
      this.files(run.siteId).uploadStored(folderOf(essay), essay.files)
    await run.send(this.essays, await this.essays.list({ id: instance }, run.siteId), {
      send: async (essay) => this.#write(await upload(essay), run.siteId),
      warning: (_, error) => this.deletedWarning('Essay', error),
    })
  }

  protected async invalidate({ instance }: SyncItem) {
    this.invalidated.push(instance)
  }

  protected announce() {}

  async #write(draftid: number, siteId?: string) {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    // Only a failed write goes through `failWrite`; a failure to get the site passes unchanged.
    await site.write(handInFunction, { draftid }, { responseExpected: false }).catch(failWrite)
  }
}

export const essay = defineActivity({
  type: 'essay',
  services: { $qxaModEssaySync: EssaySync },
  stores: [schema],
  row: { extend: (row, { module }) => (row.title = `Essay: ${module.name}`) },
  gradeLink: (_qx, { params }) => ({
    state: 'site.qx_user-profile',
    params: { userid: +params.userid },
  }),
  links: {
    draft: {
      pattern: /\/mod\/essay\/draft\.php/,
      open: async (_qx, { params, courseId }) =>
        params.user
          ? { state: 'site.qx_user-profile', params: { userid: +params.user, courseid: courseId } }
          : Promise.reject('No such draft.'),
    },
  },
})
