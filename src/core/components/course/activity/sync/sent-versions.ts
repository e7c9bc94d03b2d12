import { ignore } from '@/kernel/log'
import { qxCoreSynchronizationStore as store } from '@/core/background/synchroniser'
import type { Site } from '@/core/sites/site'
import { isSameJson } from '@/core/util/records'
import { deviceTime } from '@/core/util/times'
import { removeNotes } from './attempt-notes'

/** How many versions of one thing are remembered. */
const maxVersions = 10

const prefix = 'sent#'

interface Note<V> {
  component: string
  id: string
  /** Of the last write, in milliseconds. */
  time: number
  versions: V[]
}

/**
 * For the conflict check of things that can also be changed elsewhere, such as the entries of a
 * database: the versions that this device has sent lately. If the site's copy is neither what the
 * user changed nor one of these, somebody else has written it. The device need not know whether its
 * writes arrived, and no clock is involved.
 */
export class SentVersions {
  constructor(
    private readonly site: Site,
    private readonly component: string,
  ) {}

  async list<V>(key: string): Promise<V[]> {
    const note = await this.site.getDb().find<Note<V>>(store, [this.component, prefix + key])
    return note?.versions ?? []
  }

  /** Call it before the write: that may arrive although its answer does not. No full disk holds the write up. */
  async add<V>(key: string, version: V): Promise<void> {
    const sent = await this.site.asSent(version)
    await this.replace(key, sent, sent).catch(ignore('note a version before it is sent'))
  }

  /** For what the site has made of a version, if that is known. */
  async replace<V>(key: string, version: V, made: V): Promise<void> {
    const { component } = this
    const id = prefix + key
    await this.site.getDb().modify<Note<V>>(store, [component, id], (note) => {
      const others = (note?.versions ?? []).filter((each) => !isSameJson(each, version))
      const versions = [...others, made].slice(-maxVersions)
      return { component, id, time: deviceTime(), versions }
    })
  }

  /** For a write that was answered: the site no longer has an earlier version. */
  async settle<V>(key: string, version: V): Promise<void> {
    const { component } = this
    const note = {
      component,
      id: prefix + key,
      time: deviceTime(),
      versions: [await this.site.asSent(version)],
    }
    await this.site.getDb().insert(store, note)
  }

  removeOlderThan(time: number): Promise<void> {
    return removeNotes(this.site.getDb(), this.component, prefix, time)
  }
}
