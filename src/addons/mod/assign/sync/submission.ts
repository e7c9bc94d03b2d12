import type { Services } from '@/kernel/services'
import { settleCopies } from '@/core/components/course/activity/sync/file-identity'
import { refuseForNewer } from '@/core/components/course/activity/sync/save'
import type { Attachment } from '@/core/files/attachments'
import { qxWSTimeout } from '@/core/sites/calls/web-services'
import { isRefusal, orNone, refuseWrite, toWriteFailure, waitIfRefused } from '@/core/util/failures'
import { settleAll } from '@/core/util/promises'
import { isSameJson } from '@/core/util/records'
import {
  qxaModAssignSubmissionStatusNew as untouched,
  qxaModAssignSubmissionStatusReopened as reopened,
} from '../constants'
import {
  contentOf,
  getPluginsEnabled,
  withPlugins,
  type PluginData,
  type ShownSubmission,
} from '../plugins/plugins'
import { hasUserSubmitted, needsAllMembers, shownSubmissionOf } from '../rules'
import type { Assignment } from '../wire'
import { hasPluginData, isEmptyWork, partsOfPlugins, type WaitingSubmission } from './offline'
import { digestOf, isContinued, says, toVersion, type Version } from './version'

/** Work on its way to the site. */
export interface Outgoing {
  /** The record under which it waits, or would. */
  waiting: WaitingSubmission
  /** All files that the submission is to have. */
  files: Attachment[]
  /** Uploads the files, and resolves with what the site is to save. Absent if only the submit step waits. */
  prepare?(current: ShownSubmission): Promise<PluginData>
  /** Notes how far it has come, in case the application ends. */
  note(changes: Partial<WaitingSubmission>): unknown
  /** Whether it comes from a form, which stays open after a refusal. */
  isOpen?: boolean
}

/** What the site has: the work itself, something that it may replace, or what its user has not seen. */
type Finding = 'arrived' | 'free' | 'newer'

/** What was sent or, once that has been read back, the `digestOf` the submission. */
type SentVersion = Version | string

/** Milliseconds between looks for a save that the site has not answered. */
const lookInterval = 5000

/** Brings the user's submission to the site. Forms and synchronisations have no other way. */
export class SubmissionSender {
  /** The site's submission as it was last read. */
  current?: ShownSubmission

  constructor(
    private readonly qx: Services,
    private readonly assign: Assignment,
    private readonly siteId: string,
  ) {}

  /** Sends what the site does not have yet. If that has something newer, this rejects like a refusal. */
  async send(work: Outgoing): Promise<void> {
    const { qx, assign, siteId } = this
    const { waiting, files, note } = work
    const site = await this.#look(work)
    const prepare = site.finding === 'arrived' ? undefined : work.prepare
    // A reopened attempt is empty until it is saved, and so cannot be submitted.
    const canSubmit = !site.hasSubmitted && (!!prepare || site.shown.status !== reopened)
    const isDue = waiting.submitted && !waiting.isSubmitted
    const submits = !!assign.submissiondrafts && isDue && canSubmit
    if (!prepare && !submits) return
    if (site.finding === 'newer') return this.#refuse(work)
    const journal = await qx.$qxaModAssignSync.journal(siteId)
    let saved: Version | undefined
    if (prepare) {
      const data = await prepare(site.shown)
      if (!Object.keys(data).length) return
      // A teammate or another device of the user may have saved while the files were uploaded.
      const isLate = files.length && (await this.#look(work)).finding === 'newer'
      if (isLate) return this.#refuse(work)
      // The parts of add-ons as they wait, since they may be sent in another form. A copied attempt has only `data`.
      saved = await toVersion(hasPluginData(waiting) ? waiting.plugindata : data, files)
      await journal.addSent(keyOf(assign), saved)
      await this.#save(work, data)
      await note({ isSaved: true, isRefused: false })
    }
    if (submits) await this.#submit(work, prepare ? await this.#read(work) : site)
    // If this fails, the work has to wait: the next form would start from the outdated status in the cache.
    const { shown } = await this.#read(work)
    await journal.settleSent(keyOf(assign), digestOf(shown))
    await settleCopies(qx, siteId, contentOf(shown).files, saved?.files)
  }

  /** Submits for grading what the site shows now. */
  async #submit(work: Outgoing, site: { shown: ShownSubmission; needsAll: boolean }) {
    const { qx, assign, siteId } = this
    const { waiting, note } = work
    const { timemodified: triedAt } = site.shown
    const isReverted = waiting.triedAt !== undefined && waiting.triedAt !== triedAt
    // In a team in which everybody must submit, the step of a teammate changes the time, too.
    if (isReverted && !site.needsAll) {
      // The site has the content, so no warning must call that lost.
      await note({ plugindata: {} })
      return this.#refuse(work)
    }
    await note({ triedAt })
    const isAccepted = !!waiting.submissionstatement
    const submitting = qx.$qxaModAssign.submitForGradingOnline(assign.id, isAccepted, siteId)
    // A slow site refuses this call, too, if it has only now finished an earlier one.
    await submitting.catch(async (failure) => {
      if (!isRefusal(failure) || !(await this.#read(work)).hasSubmitted) throw failure
    })
    await note({ isSubmitted: true })
  }

  /** Sends a waiting record. `discardPart` tells the user of a part that cannot be sent, and keeps its files. */
  async sendStored(
    waiting: WaitingSubmission,
    note: (changes: Partial<WaitingSubmission>) => Promise<void>,
    discardPart: (part: WaitingSubmission, reason: string) => Promise<void>,
  ): Promise<void> {
    const { qx, assign, siteId } = this
    const prepare = async (current: ShownSubmission) => {
      const { taken, untaken } = splitByPlugins(assign, waiting.plugindata, current)
      if (Object.keys(untaken).length) {
        const reason = qx.$qxLang.instant('qxa.mod_assign.errorpartnottaken')
        // If only plug-ins that are switched off had content, no empty attempt must be handed in instead.
        const isNothingLeft = isEmptyWork(taken) && !isEmptyWork(untaken)
        if (isNothingLeft || !Object.keys(taken).length) return refuseWrite(reason)
        await discardPart({ ...waiting, plugindata: untaken }, reason)
        await note({ plugindata: taken })
      }
      const left = { ...waiting, plugindata: taken }
      const { $qxaModAssignSubmissionDelegate: plugins } = qx
      return plugins.preparePluginSyncData(assign, current, left, siteId)
    }
    const saves = hasPluginData(waiting) && !waiting.isSaved
    const files = await qx.$qxaModAssignOffline.submissions.restoreFiles(waiting, siteId)
    const work = { waiting, files, note, prepare: saves ? prepare : undefined }
    await this.send(work).catch(async (failure) => {
      const { wserror, advice } = toWriteFailure(failure)
      if (wserror && advice && !waiting.isRefused) await note({ isRefused: true })
      throw failure
    })
  }

  /**
   * A slow site goes on with a save whose call has timed out. Sent again, the work would count as a further save,
   * which may be late. So this looks for the work, and often, since the user's next edit may have to wait for it.
   */
  async #save(work: Outgoing, data: PluginData): Promise<void> {
    const { qx, assign, siteId } = this
    const started = performance.now()
    const saving = qx.$qxaModAssign.saveSubmissionOnline(assign.id, data, siteId)
    await saving.catch(async (failure) => {
      if (performance.now() - started < qxWSTimeout) throw failure
      for (let left = qxWSTimeout; left > 0; left -= lookInterval) {
        await new Promise<void>((resolve) => qx.$qxClock.after(lookInterval, resolve))
        const [look] = await settleAll([this.#look(work)])
        if (look.status === 'fulfilled' && look.value.finding === 'arrived') return
      }
      throw failure
    })
  }

  async #look(work: Outgoing) {
    const read = await this.#read(work)
    const { status, timemodified = 0 } = read.shown
    const seen = work.waiting.onlinetimemodified
    // Sites make empty submissions by themselves, such as when somebody looks at the form.
    const isBlank = !status || (status === untouched && !seen)
    const isUnchanged = isBlank || timemodified === seen
    return { ...read, finding: isUnchanged ? 'free' : await this.#compare(work, read.shown) }
  }

  /** Finds out what has changed on the site since the user saw it. */
  async #compare(work: Outgoing, shown: ShownSubmission): Promise<Finding> {
    const { qx, assign, siteId } = this
    const { waiting, files } = work
    const { basedOn, unconfirmed = [], seen, submitted } = waiting
    const site = await qx.$qxSitesManager.getSite(siteId)
    const journal = await qx.$qxaModAssignSync.journal(siteId)
    const own = await site.asSent(await toVersion(waiting.plugindata, files))
    const sent = await site.asSent(await journal.listSent<SentVersion>(keyOf(assign)))
    const earlier = sent.filter((each) => !isSameJson(each, own))
    const wasSent = !!own && earlier.length < sent.length
    // The user has removed their submission. If this work was part of it, it is not handed in again.
    if (shown.status === untouched) return wasSent ? 'newer' : 'free'

    // Unfiltered, since display filters change words.
    const { shown: written } = await this.#read(work, false)
    const digests = [shown, written].map(digestOf)
    const isThere = (each?: SentVersion) =>
      typeof each === 'string' ? digests.includes(each) : says(qx, siteId, written, each)
    const isAnyThere = async (versions: (SentVersion | undefined)[]) =>
      (await Promise.all(versions.map(isThere))).includes(true)
    // A grader has reopened the attempt meanwhile, maybe after one in which nothing was handed in.
    const blank = shown.status === reopened ? [{ text: '', files: [] }] : []
    if (await isAnyThere([basedOn, ...unconfirmed, ...blank])) return 'free'
    // What an add-on has saved cannot be seen, but this very version was sent, or not.
    const canTell = !!own && (wasSent || !own.others)
    // An earlier version may differ only in markup, so this one is first looked for with its markup.
    if (canTell && (await says(qx, siteId, written, own, (text) => text))) return 'arrived'
    if (await isAnyThere(earlier)) return 'free'
    if (canTell && (await says(qx, siteId, written, own))) return 'arrived'
    // A form and the submit step need exactly what their user has seen. Other work may have been continued elsewhere
    // after it had arrived: nothing of it is lost.
    if (!wasSent || work.isOpen || (assign.submissiondrafts && submitted)) return 'newer'
    return (await isContinued(qx, siteId, written, own, seen)) ? 'arrived' : 'newer'
  }

  #refuse({ isOpen }: Outgoing): Promise<never> {
    const reason = this.qx.$qxLang.instant('qxa.mod_assign.warningsubmissionmodified')
    return isOpen ? refuseForNewer(this.qx, reason) : refuseWrite(reason)
  }

  /**
   * Reads what the work would replace. If the site refuses to show that, the work is not refused but waits,
   * as it could replace that of others. A site that does not offer the status shows nothing.
   */
  async #read({ waiting, isOpen }: Outgoing, filter?: boolean) {
    const { qx, assign, siteId } = this
    const { userid } = waiting
    const how = { siteId, cache: 'never', filter } as const
    const reading = waitIfRefused(qx.$qxaModAssign.getSubmissionStatus(assign.id, userid, how))
    const site = await qx.$qxSitesManager.getSite(siteId)
    const status = await orNone(isOpen ? site.inTime(reading) : reading, {})
    this.current = withPlugins(assign, shownSubmissionOf(assign, status))
    return {
      shown: this.current,
      hasSubmitted: hasUserSubmitted(userid, status.lastattempt),
      needsAll: needsAllMembers(status.lastattempt),
    }
  }
}

/** The submission's key in the journal. */
const keyOf = ({ id }: Assignment) => `submission#${id}`

/**
 * Splits off the parts whose plug-ins a teacher has switched off since. Those of an add-on stay, since it may not
 * have loaded, and so do all if the site lists no plug-ins.
 */
function splitByPlugins(assign: Assignment, data: PluginData, { plugins }: ShownSubmission) {
  const enabled = [...plugins, ...getPluginsEnabled(assign, 'assignsubmission')]
  const isOff = (type: string) => !!enabled.length && !enabled.some((each) => each.type === type)
  const off = Object.entries(partsOfPlugins).flatMap(([type, part]) => (isOff(type) ? part : []))
  const { taken = [], untaken = [] } = Object.groupBy(Object.entries(data), ([part]) =>
    off.includes(part) ? 'untaken' : 'taken',
  )
  return { taken: Object.fromEntries(taken), untaken: Object.fromEntries(untaken) }
}
