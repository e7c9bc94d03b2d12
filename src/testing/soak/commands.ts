/*
 * Turns the steps of a history into calls on the application's real services, from inside its
 * frame. What later steps need goes into the shared device, which lives in the page around the
 * frame and so survives a kill. An account has to go through `addAccount` first, because the other
 * methods look up its site in `device.siteIds`. Work from elsewhere ends up in `device.pieces`,
 * and `judge` finally holds these pieces against the site's state and the calls it handled.
 */
import { ignore, isProgrammingError } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { qxCoreSynchronizationStore } from '@/core/background/synchroniser'
import { qxSharedFilesFolder } from '@/core/components/sharedfiles/sharedfiles'
import { qxCoreEventOnline, qxCoreEventOnlineStatusChanged } from '@/core/events'
import { textOfFailure } from '@/core/util/failures'
import type { Device } from './device'
import { makeWriter } from './elsewhere'
import { judge, sentTextOf } from './judge'
import type { Piece, SiteState } from './kind'
import { kindOf, kinds } from './kinds'
import type { Account, Commands, HandledCall } from './protocol'
import { Random } from './random'
import { makeUser } from './user'
import { takeWarnings } from './warnings'

/** Milliseconds, longer than any item's interval between two synchronisations. */
const timeBetweenRuns = 3_600_000

/** How many checks in a row have to find nothing under way before the application counts as idle. */
const quietChecks = 5

/** Carries out the steps of a history in the running application. */
export class SoakCommands implements Commands {
  constructor(
    private readonly qx: Services,
    private readonly device: Device,
    private readonly callsUnderWay: Set<number>,
  ) {}

  /**
   * Reduces each kind to plain data: a kind that names no accounts gets both, and its `elsewhere`
   * function shrinks to the flag `isShared`.
   */
  kinds() {
    return kinds.map(
      ({ name, writes, accounts = ['student', 'teacher'], elsewhere, optional = [] }) => ({
        name,
        writes,
        accounts,
        isShared: !!elsewhere,
        optional,
      }),
    )
  }

  arrange(kind: string, state: unknown, seed: number): object {
    return kindOf(kind).arrange?.(state as SiteState, new Random(seed)) ?? {}
  }

  async addAccount(account: Account, siteUrl: string) {
    const { $qxSitesManager: sites } = this.qx
    await sites.logout()
    const { token, privatetoken } = await sites.getUserToken(siteUrl, account, 'practice')
    // The owner is noted before the application gets the token, since `device.onShown` ignores
    // answers to a token without an owner.
    this.device.tokens.set(token, account)
    this.device.siteIds.set(account, await sites.newSite(siteUrl, token, privatetoken))
    await this.#loadHandlers()
  }

  async renewToken(account: Account) {
    const { $qxSitesManager: sites, $qxLoginHelper: login } = this.qx
    const site = await sites.getSite(this.device.siteIds.get(account))
    const answer = await sites.getUserToken(site.getURL(), account, 'practice')
    // The old token keeps its entry, so a late answer to it still counts for this account.
    this.device.tokens.set(answer.token, account)
    await login.acceptToken(site, answer)
  }

  async switchTo(account: Account) {
    const { $qxSitesManager: sites } = this.qx
    const siteId = this.device.siteIds.get(account) ?? ''
    if (sites.isCurrentSite(siteId)) return
    await sites.logout()
    await sites.loadSite(siteId)
  }

  setOnline(isOnline: boolean) {
    // Comes before the events, because `navigator.onLine` reads this field and listeners may ask
    // for it. Going online triggers both events, going offline only the second.
    this.device.isOnline = isOnline
    if (isOnline) this.qx.$qxEvents.trigger(qxCoreEventOnline)
    this.qx.$qxEvents.trigger(qxCoreEventOnlineStatusChanged, isOnline)
  }

  async play(kind: string, part: 'prepare' | 'act' | 'finish', seed: number) {
    const { user, picked } = makeUser(this.qx, this.device, kind, new Random(seed))
    await this.#loadHandlers()
    try {
      await kindOf(kind)[part]?.(user)
    } catch (failure) {
      // A programming error goes to the console, which the frame turns into a device error. A
      // failed preparation is an error as well, whereas a failure to act or finish is only noted,
      // so the history goes on.
      const text = `${kind} could not ${part}: ${textOfFailure(failure)}`
      if (isProgrammingError(failure)) console.error(failure)
      else if (part === 'prepare') this.device.errors.push(text)
      else this.device.note(text)
    }
    // Reached after a failure too, as the catch above does not rethrow.
    for (const file of picked) {
      await this.qx.$qxFS.removeFileByFileEntry(file).catch(ignore('clear a picked file'))
    }
  }

  async workElsewhere(name: string, state: unknown, seed: number) {
    const place = { siteUrl: this.qx.$qxSite.getURL() ?? '', state: state as SiteState }
    // The busy check is passed as a function, so that it is asked at each write and not once here.
    const writer = makeWriter(this.device, name, place, new Random(seed), () => this.#isBusy)
    await kindOf(name).elsewhere?.(writer, place.state)
  }

  async synchronise(account?: Account) {
    // Moves the schedule's clock ahead first, so that no item is skipped because its interval has
    // not passed.
    this.device.skew += timeBetweenRuns
    const siteId = (account && this.device.siteIds.get(account)) ?? ''
    await this.qx.$qxCronDelegate.forceSyncExecution(siteId).catch(ignore('synchronise'))
  }

  passDays(days: number) {
    // Only `HistoryClock` adds the skew; `Date` stays as it is. Two days add 172,800,000 ms.
    this.device.skew += days * 86_400_000
  }

  /**
   * Waits until the application is idle, then checks every account. One busy check starts the
   * count again: idle, idle, busy gives 1, 2, 0, and five more idle checks must follow, at least
   * 10 ms in all.
   */
  async settle() {
    // Between two accounts or tasks, a synchronisation has moments without any call.
    for (let quiet = 0; quiet < quietChecks; quiet = this.#isBusy ? 0 : quiet + 1) {
      await new Promise((resolve) => setTimeout(resolve, 2))
    }
    for (const [account, siteId] of this.device.siteIds) {
      const site = await this.qx.$qxSitesManager.getSite(siteId)
      if (!site.getInfo()?.functions?.length) {
        // Recorded instead of thrown, so that the remaining accounts are still checked.
        this.device.errors.push(`The site information of the ${account} is gone.`)
      }
      await takeWarnings(this.qx, this.device, account)
    }
  }

  /**
   * Describes whatever work is still on the device, in stores, notes and files; an empty list
   * means that nothing is left.
   */
  async leftovers(names: string[]): Promise<string[]> {
    const { qx, device } = this
    const database = await qx.$qxSitesManager.getSiteDb()
    const left: string[] = []
    for (const kind of names.map(kindOf)) {
      for (const store of kind.stores) {
        const records = await database.getAll(store)
        left.push(...records.map((record) => `a record in ${store}: ${JSON.stringify(record)}`))
      }
      const { user } = makeUser(qx, device, kind.name, new Random(0))
      left.push(...((await kind.leftovers?.(user)) ?? []))
    }
    const notes = await database.getAll<{ component: string; id: unknown }>(
      qxCoreSynchronizationStore,
    )
    for (const { component, id } of notes) {
      // Other notes may stay: an id of "unconfirmed#5" is reported, a plain "5" is not.
      if (String(id).startsWith('unconfirmed#')) left.push(`the note ${id} of ${component}`)
    }
    const folders = [qx.$qxFS.getSiteFolder(qx.$qxSite.getId() ?? ''), qx.$qxFS.getTmpFolder()]
    for (const folder of folders) left.push(...(await this.#filesIn(folder)))
    return left
  }

  judge(state: unknown, calls: HandledCall[]) {
    const { pieces, answered, cutShort } = this.device
    // Calls that the site handled but whose outcome the application may not know: the answer was
    // late, never arrived, or came in the step of a kill.
    const isHidden = ({ id, isLate }: HandledCall) =>
      isLate || !answered.has(id) || cutShort.has(id)
    const { functionsOff } = (state as SiteState).settings
    // Tells whether the application had no chance to see the piece on the site: an optional
    // function of its kind is switched off, or the kind needs a first look and an overloaded call
    // carried the piece's text.
    const wasBlind = (piece: Piece) => {
      const { optional = [], needsFirstLook = false } = kindOf(piece.kind)
      const isMissing = (name: string) => functionsOff.includes(name)
      const hasFailed = ({ isOverloaded, parameters }: HandledCall) =>
        isOverloaded && parameters.includes(sentTextOf(piece))
      return optional.some(isMissing) || (needsFirstLook && calls.some(hasFailed))
    }
    return judge({
      pieces,
      find: (piece) => kindOf(piece.kind).find(piece, state as SiteState),
      hidden: calls.filter(isHidden).map(({ parameters }) => parameters),
      rulesOf: kindOf,
      wasBlind,
    })
  }

  get #isBusy(): boolean {
    // Both are needed, because a synchronisation can be ongoing while no call is under way.
    return this.callsUnderWay.size > 0 || this.qx.$qxSync.ongoing.size > 0
  }

  /** Downloads, which lie in the file pool, are meant to stay, and so are the files of work that was given up. */
  async #filesIn(folder: string): Promise<string[]> {
    // A folder that cannot be read counts as empty.
    const entries = await this.qx.$qxFS.getDirectoryContents(folder).catch(() => [])
    // Subfolders pass through the same filter, so the two names are skipped at any depth.
    const found = entries
      .filter(({ name }) => name !== 'filepool' && name !== qxSharedFilesFolder)
      .map(async ({ name, isFile }) =>
        isFile ? [`the file ${folder}/${name}`] : this.#filesIn(`${folder}/${name}`),
      )
    return (await Promise.all(found)).flat()
  }

  /** The side menu and the course screen do this before any activity opens. */
  async #loadHandlers() {
    await this.qx.$qxCoursePrefetchDelegate.updateHandlers()
  }
}
