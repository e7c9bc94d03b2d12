import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { StoreSchema } from '@/core/database'
import type { Site } from '@/core/sites/site'
import type { CallParams } from '@/core/sites/types'
import { qxListed } from '@/core/ui/filters'
import { copy, uniqueArray } from '@/core/util/records'
import type { Preference, Role, User, UserSummary } from './wire'

export const qxCoreUsersStore = 'users'
export const usersStore: StoreSchema = { name: qxCoreUsersStore, keyPath: 'id', holdsNoWork: true }

/** Ids come as numbers from answers, and as texts from addresses. */
type Id = number | string

/** A person as some list of the site names them. */
export interface UserLike {
  id?: Id
  userid?: Id
  fullname: string
  profileimageurl?: string
  profileimgurl?: string
}

const toInteger = (id: unknown) => parseInt(String(id), 10)
const cacheKey = (userId: Id) => `qxUser:data:${userId}`

/** The people of a site. Without a site id every operation works on the current site. */
export class Users {
  constructor(private readonly qx: Services) {}

  /**
   * Asks the site and falls back on the stored name and picture. With `forceLocal`, for callers that
   * need no more than those, the stored record comes first.
   */
  getProfile(userId: Id, courseId?: Id, forceLocal = false, siteId?: string): Promise<User> {
    const fromSite = () => this.getUserFromWS(userId, courseId, siteId)
    const fromStore = () => this.getUserFromLocal(userId, siteId)
    return forceLocal
      ? fromStore().catch(ignore('find a stored user', fromSite))
      : fromSite().catch((failure) => {
          ignore('read a profile')(failure)
          return fromStore().catch(ignore('find a stored user', () => Promise.reject(failure)))
        })
  }

  /** A name and a picture for a heading or a list. Never rejects: an unknown user is named by their id. */
  async getPerson(userId: number, courseId?: Id, siteId?: string): Promise<UserSummary> {
    const profile = this.getProfile(userId, courseId, true, siteId).catch(ignore('find a person'))
    const fullname = () => this.qx.$qxLang.instant('qxa.notes.userwithid', { id: userId })
    return (await profile) ?? { id: userId, fullname: fullname() }
  }

  /** The people that can be found, by id. The site is asked once for all whose names are not stored. */
  async getSummaries(
    userIds: number[],
    courseId: number,
    siteId?: string,
  ): Promise<Map<number, UserSummary>> {
    const site = await this.#site(siteId)
    const ids = uniqueArray(userIds)
    const find = (id: number) => site.getDb().find<UserSummary>(qxCoreUsersStore, id)
    const stored = await Promise.all(ids.map(find))
    const missing = ids.filter((_, index) => !stored[index])
    const ask = () => readProfiles(site, missing, courseId).catch(ignore('look up several people'))
    // Waits for no silent site, as only names are missing.
    const answer = missing.length ? (await site.unlessSilent(ask()))?.data : []
    const found = answer ?? []
    this.storeUsers(found, site.getId()).catch(ignore('store users'))
    return new Map([...stored, ...found].flatMap((user) => (user ? [[user.id, user]] : [])))
  }

  /** The profile, with roles when a course is given. Rejects with nothing for an unknown user. */
  async getUserFromWS(userId: Id, courseId?: Id, siteId?: string): Promise<User> {
    const site = await this.#site(siteId)
    const profiles = await readProfiles(site, [toInteger(userId)], toInteger(courseId))
    if (!profiles.length) return Promise.reject()
    const user = copy(profiles[0])
    user.country &&= this.qx.$qxUtil.getCountryName(user.country)
    this.storeUsers([user], site.getId()).catch(ignore('store a user'))
    return user
  }

  async getUserFromLocal(userId: Id, siteId?: string): Promise<UserSummary> {
    const [site, id] = await this.#locate(userId, siteId)
    return site.getDb().get(qxCoreUsersStore, id)
  }

  async invalidateUserCache(userId: Id, siteId?: string): Promise<void> {
    const site = await this.#site(siteId)
    await site.invalidateWsCacheForKey(cacheKey(userId))
  }

  async storeUser(userId: Id, fullname: string, avatar?: string, siteId?: string): Promise<void> {
    const [site, id] = await this.#locate(userId, siteId)
    await site.getDb().insert(qxCoreUsersStore, { id, fullname, profileimageurl: avatar })
  }

  /** In one transaction. Records without an id are skipped. */
  async storeUsers(users: UserLike[], siteId?: string): Promise<void> {
    const records = users
      .map(({ id, userid, fullname, profileimageurl, profileimgurl }) => ({
        id: toInteger(id || userid),
        fullname,
        profileimageurl: profileimageurl || profileimgurl,
      }))
      .filter(({ id }) => id)
    if (!records.length) return
    await (await this.#site(siteId)).getDb().insertEach(qxCoreUsersStore, records)
  }

  async deleteStoredUser(userId: Id, siteId?: string): Promise<void> {
    const [site, id] = await this.#locate(userId, siteId)
    site.invalidateWsCacheForKey(cacheKey(id)).catch(ignore('invalidate a deleted user'))
    await site.getDb().remove(qxCoreUsersStore, id)
  }

  /** Makes profiles and their pictures readable offline. Whoever has left the course is left out. */
  async prefetchProfiles(userIds: Id[], courseId?: Id, siteId?: string): Promise<void> {
    const id = (await this.#site(siteId)).getId()
    const prefetch = async (userId: string) => {
      const reading = this.getUserFromWS(userId, courseId, id)
      const profile = await reading.catch(ignore('read a profile'))
      await this.prefetchPictures([profile?.profileimageurl ?? ''], id)
    }
    await Promise.all(uniqueArray(userIds.map(String)).map(prefetch))
  }

  async prefetchPictures(urls: string[], siteId?: string): Promise<void> {
    const site = await this.#site(siteId)
    if (!site.canDownloadFiles()) return
    const files = uniqueArray(urls.filter(Boolean)).map((fileurl) => ({ fileurl }))
    // Not queued, since the pictures would wait for the files of a whole course.
    await this.qx.$qxFilepool.downloadOrPrefetchFiles(site.getId(), files, false)
  }

  formatAddress(address?: string, city?: string, country?: string): string {
    return this.#join([address, city, country])
  }

  /** Roles that the language has no name for are left out. */
  formatRoleList(roles: Role[] = []): string {
    const names = roles.map(({ shortname }) => this.qx.$qxLang.instant(`qx.user.${shortname}`))
    return this.#join(names.filter((name) => !name.includes('qx.user.')))
  }

  async updateUserPreferences(
    preferences: Preference[],
    disableNotifications?: boolean,
    userId?: number,
    siteId?: string,
  ): Promise<void> {
    const site = await this.#site(siteId)
    const params = {
      userid: userId || site.getUserId(),
      preferences,
      ...(disableNotifications !== undefined && { emailstop: Number(disableNotifications) }),
    }
    await site.write('core_user_update_user_preferences', params, { responseExpected: false })
  }

  updateUserPreference(
    name: string,
    value: Preference['value'],
    userId?: number,
    siteId?: string,
  ): Promise<void> {
    return this.updateUserPreferences([{ type: name, value }], undefined, userId, siteId)
  }

  /** Makes the image in a draft area the user's picture, and answers its address. */
  async changeProfilePicture(draftItemId: number, userId: number): Promise<string> {
    const params = { draftitemid: draftItemId, delete: 0, userid: userId }
    const answer = await this.qx.$qxSite.write('core_user_update_picture', params)
    return answer.success ? (answer.profileimageurl ?? '') : Promise.reject()
  }

  async isUpdatePictureDisabled(siteId?: string): Promise<boolean> {
    return this.isUpdatePictureDisabledInSite(await this.#site(siteId))
  }

  isUpdatePictureDisabledInSite(site = this.qx.$qxSitesManager.getCurrentSite()): boolean {
    return !!site?.isFeatureDisabled('$qxUserDelegate_picture')
  }

  #site(siteId?: string): Promise<Site> {
    return this.qx.$qxSitesManager.getSite(siteId)
  }

  /** The site and key of a stored user; rejects with nothing when the id is no number. */
  async #locate(userId: Id, siteId?: string): Promise<[Site, number]> {
    const id = toInteger(userId)
    return Number.isNaN(id) ? Promise.reject() : [await this.#site(siteId), id]
  }

  #join(parts: (string | undefined)[]): string {
    return qxListed(
      this.qx,
      parts.flatMap((part) => part || []),
    )
  }
}

function readProfiles(site: Site, userids: number[], courseid: number): Promise<User[]> {
  const preSets = { cacheKey: cacheKey(userids.join()) }
  if (courseid > 1) {
    const userlist = userids.map((userid) => ({ userid, courseid }))
    return site.read('core_user_get_course_user_profiles', { userlist }, preSets)
  }
  return site.wsAvailable('core_user_get_users_by_field')
    ? site.read('core_user_get_users_by_field', { field: 'id', values: userids }, preSets)
    : site.read('core_user_get_users_by_id', { userids }, preSets)
}

/** The ways in which the parameters of a call name a user. */
interface UserParams {
  userid?: Id
  userids?: Id[]
  field?: string
  values?: Id[]
  userlist?: { userid?: Id }[]
}

/** The user that a call was about; 0 when its parameters name none, or several. */
export function userIdOfCall(params: CallParams = {}): number {
  const { userid, userids, field, values, userlist }: UserParams = params
  const named = userids ?? (field === 'id' ? values : userlist?.map((each) => each.userid)) ?? []
  return toInteger(userid || (named.length === 1 && named[0])) || 0
}

declare module '@/kernel/services' {
  interface Services {
    $qxUser: Users
  }
}
