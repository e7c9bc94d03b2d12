import { isAnswer } from '@/core/util/failures'
import { tick } from './calls/logical-clock'
import type { Site } from './site'

/** A view's id: the account's id, this, and the moment of the logical clock since which answers count. */
const separator = '#'

/** The failed reads and the requested files of each view in use, by the moment in the view's id. */
const views = new Map<string, { failures: unknown[]; files: Promise<void>[] }>()

/**
 * Runs a download through a view of the account that ignores the cache: its reads accept only answers from
 * after this call. Rejects with the first failed read, even if `download` has caught that, because the
 * download would be incomplete. Only a site's "no" may be caught.
 *
 * `download` need not await the files that it asks for: this function does. `onRead` is called once all else
 * is on the device.
 *
 * Services get sites by their ids, so the view has an id of its own, which the sites manager resolves to the
 * same view. Names of files, events and locks need the account's id instead: see `accountIdOf`.
 */
export async function withFreshView<T>(
  site: Site,
  download: (view: Site) => T,
  onRead?: () => void,
): Promise<Awaited<T>> {
  const since = String(tick())
  const failures: unknown[] = []
  const files: Promise<void>[] = []
  views.set(since, { failures, files })
  try {
    const result = await download(viewSince(site, since))
    if (failures.length) return await Promise.reject(failures[0])
    onRead?.()
    await Promise.all(files)
    return result
  } finally {
    views.delete(since)
  }
}

/**
 * Waits until the files have arrived. With the id of a fresh view it resolves at once: `withFreshView`, which
 * made the view, waits for them instead.
 */
export async function letFollow(siteId: string, files: Promise<void>): Promise<void> {
  const view = views.get(siteId.split(separator)[1])
  if (!view) return files
  view.files.push(files)
}

/** The id of the account behind the id of a site or of a view. */
export function accountIdOf(siteId: string): string {
  return siteId.split(separator)[0]
}

/** Finds the view with this id; nothing for the id of an account. */
export async function resolveView(
  siteId: string,
  getSite: (accountId: string) => Promise<Site>,
): Promise<Site | undefined> {
  const [accountId, since] = siteId.split(separator)
  return since ? viewSince(await getSite(accountId), since) : undefined
}

function viewSince(site: Site, since: string): Site {
  const id = `${accountIdOf(site.getId())}${separator}${since}`
  const own: Partial<Site> = {
    getId: () => id,
    // A download needs the answer, however long that takes.
    inTime: (read) => read,
    read: (method, data, preSets) =>
      site
        .read(method, data, { ...preSets, emergencyCache: false, since: Number(since) })
        .catch((failure) => {
          if (!isAnswer(failure)) views.get(since)?.failures.push(failure)
          return Promise.reject(failure)
        }),
  }
  return new Proxy(site, {
    get(_, name) {
      if (Object.hasOwn(own, name)) return Reflect.get(own, name)
      const member: unknown = Reflect.get(site, name)
      // Private (#) members cannot be reached through a proxy.
      return typeof member === 'function' ? member.bind(site) : member
    },
  })
}
