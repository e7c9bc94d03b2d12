import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { UnreadCount } from '@/core/background/notifications/pushes'
import type { StoreSchema } from '@/core/database'
import { qxaPushNotificationsBadgeStore } from './constants'

export const badgeStore: StoreSchema = {
  name: qxaPushNotificationsBadgeStore,
  keyPath: ['siteid', 'addon'],
  indexes: [{ name: 'siteid' }, { name: 'addon' }],
}

interface BadgeRecord {
  siteid: string
  /** The name of a counter, or `siteTotal`. */
  addon: string
  number: UnreadCount
}

/** The `addon` of the record that holds a site's total. */
export const siteTotal = 'site'

export const toWholeNumber = (count: UnreadCount) => parseInt(String(count), 10) || 0

/** The sum, followed by "+" when any count is only a lower bound. */
export function addCounts(counts: UnreadCount[]): UnreadCount {
  const sum = counts.reduce<number>((total, count) => total + toWholeNumber(count), 0)
  const isLowerBound = counts.some((count) => Number(count) !== toWholeNumber(count))
  return isLowerBound && sum > 0 ? `${sum}+` : sum
}

/** The stored unread counts, by site and add-on. */
export class BadgeRecords {
  constructor(private readonly qx: Services) {}

  /** 0 when there is no record, or it cannot be read. */
  async get(siteid: string, addon: string): Promise<UnreadCount> {
    const record = await this.#database
      .find<BadgeRecord>(badgeStore.name, [siteid, addon])
      .catch(ignore('read a badge'))
    return record?.number || 0
  }

  async listTotals(siteIds: string[]): Promise<UnreadCount[]> {
    const totals = await this.#database.whereEqual<BadgeRecord>(badgeStore.name, 'addon', siteTotal)
    return totals.filter(({ siteid }) => siteIds.includes(siteid)).map(({ number }) => number)
  }

  async set(siteid: string, addon: string, number: UnreadCount): Promise<void> {
    await this.#database.insert(badgeStore.name, { siteid, addon, number })
  }

  async removeSite(siteid: string): Promise<void> {
    const records = await this.#database.whereEqual<BadgeRecord>(badgeStore.name, 'siteid', siteid)
    await Promise.all(
      records.map(({ addon }) => this.#database.remove(badgeStore.name, [siteid, addon])),
    )
  }

  get #database() {
    return this.qx.$qxApp.getDB()
  }
}
