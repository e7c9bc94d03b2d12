import { ignore } from '@/kernel/log'
import { ActivityPrefetch } from '@/core/components/course/activity/prefetch'
import type { SingleDownload } from '@/core/components/course/prefetch/handler'
import { LeftOut } from '@/core/components/course/prefetch/incomplete-download'
import type { Place } from '@/core/components/course/types'
import {
  qxCoreDontShowError,
  qxCoreDownloaded,
  qxCoreNotDownloaded,
  qxCoreOutdated,
} from '@/core/constants'
import { accountIdOf, withFreshView } from '@/core/sites/fresh-view'
import { buildMessage } from '@/core/text/markup'
import { userConfirms } from '@/core/util-service/confirm'
import { findUnfinished, getPagesFromLayout, isAttemptFinished, type Attempt } from './attempts'
import { allPages, qxaModQuizComponent } from './constants'
import { gradebookGrade, rescaleGrade } from './grades'
import type { PreflightData } from './online'
import { gatherPreflightData } from './accessrules/preflight'
import { readingFor } from './quiz'
import { ATTEMPT_IN_PROGRESS, type QuizQuestion, type QuizRecord } from './wire'

/** The version of a download, which holds the user's last attempt as it was at one moment. */
export function versionOf(attempts: Attempt[]) {
  const last = attempts.at(-1)
  return { revision: last?.id ?? 0, timemod: last?.timemodified ?? 0 }
}

const hasEnded = ({ state }: Attempt) => isAttemptFinished(state)

const fromSite = (siteId: string) => readingFor(false, siteId)

/** Downloads a quiz that allows offline attempts, and starts an attempt when none is open. */
export class QuizPrefetch extends ActivityPrefetch {
  override readonly component = qxaModQuizComponent
  override readonly updatesNames = /^(configuration|.*files|grades|gradeitems|questions|attempts)$/

  protected get service() {
    return this.qx.$qxaModQuiz
  }

  override async isDownloadable(at: Place): Promise<boolean> {
    const quiz = await this.#getQuiz(at)
    if (quiz.allowofflineattempts !== 1 || quiz.hasquestions === 0) return false
    const attempts = await this.#getAttempts(at)
    return !quiz.attempts || quiz.attempts > attempts.length || !!findUnfinished(attempts)
  }

  /** No files can be listed in advance: only the questions of an attempt name them. */
  async getFiles() {
    return []
  }

  override async getDownloadSize() {
    return { size: -1, total: false }
  }

  override async getRevisionAndTimemodified(at: Place) {
    return versionOf(await this.#getAttempts(at))
  }

  override async invalidateModule(at: Place): Promise<void> {
    const quizId = await this.#getQuizIdFromModule(at)
    await this.service.invalidateQuizData(at.courseId, at.site.getId())
    await this.service.invalidateUserAttemptsForUser(quizId, at.site.getId())
  }

  /**
   * Marks the download as missing once the site has taken answers: the old sequence checks of its pages would
   * make the site refuse further ones. Resolves to whether there was a download.
   */
  async withdraw({ coursemodule }: QuizRecord, siteId: string): Promise<boolean> {
    const { $qxFilepool: pool } = this.qx
    const owner = [siteId, this.component, coursemodule] as const
    const stored = await pool.getPackageData(...owner).catch(ignore('read the package status'))
    if (!stored || stored.status === qxCoreNotDownloaded) return false
    await pool.storePackageStatus(...owner, qxCoreNotDownloaded)
    return true
  }

  /**
   * Reads the quiz again after a synchronisation. A withdrawn download is restored once its files are there,
   * too. That is not awaited, as they may need the next connection or a new sign-in.
   */
  async prefetchQuizAndLastAttempt(quiz: QuizRecord, wasDownloaded: boolean, siteId: string) {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    const { attempts, questions } = await withFreshView(site, (view) =>
      this.#readLastAttempt(quiz, view.getId()),
    )
    const complete = async () => {
      await withFreshView(site, (view) => this.#queueQuestionFiles(quiz, questions, view.getId()))
      if (wasDownloaded && attempts.length) await this.#correctStatus(quiz, attempts, siteId)
    }
    void complete().catch(ignore('download the files of the quiz'))
  }

  async #readLastAttempt(quiz: QuizRecord, siteId: string) {
    const grading = this.#fetchGrades(quiz, siteId).catch(ignore('read the results'))
    const { rules, attempts } = await this.#fetchOverview(quiz.id, siteId)
    const attempt = attempts.at(-1)
    let questions: QuizQuestion[] = []
    if (attempt) {
      const { preflight } = await gatherPreflightData(this.qx, { quiz, rules, attempt, siteId })
      questions = await this.#readAttempt(quiz, attempt, preflight, siteId)
    }
    await grading
    return { attempts, questions }
  }

  override async prefetch(at: Place, single: SingleDownload = false): Promise<void> {
    await super.prefetch(at, single)
    // The download is complete, but whoever downloads a whole course may expect to find the next attempt in it.
    if (!single && (await this.#lacksNextAttempt(at).catch(ignore('look for the next attempt')))) {
      const reason = this.qx.$qxLang.instant('qxa.mod_quiz.errordownloadfinished')
      return Promise.reject(new LeftOut(reason))
    }
  }

  async #lacksNextAttempt(at: Place): Promise<boolean> {
    if (findUnfinished(await this.#getAttempts(at))) return false
    const id = await this.#getQuizIdFromModule(at)
    const how = { siteId: at.site.getId() }
    const access = await this.service.getAttemptAccessInformation(id, 0, how)
    return !access.preventnewattemptreasons.length
  }

  protected async fetch(at: Place, single: SingleDownload) {
    const siteId = at.site.getId()
    const [quiz, { rules, attempts: before, obstacles }] = await Promise.all([
      this.#getQuiz(at),
      this.#getQuizIdFromModule(at).then((id) => this.#fetchOverview(id, siteId)),
    ])
    await this.queueFiles(at, this.getIntroFilesFromInstance(at.module, quiz))
    const attempt = findUnfinished(before)
    // The download of a whole course starts no attempt whose blank answers could replace an earlier grade, or
    // whose clock would run unnoticed.
    const needsOnlyResults = !attempt && !single && before.length > 0
    if (!attempt && !needsOnlyResults) {
      const isTimed = !single && !!quiz.timelimit
      const timed = isTimed ? this.qx.$qxLang.instant('qxa.mod_quiz.errordownloadtimed') : ''
      const reason = buildMessage(obstacles) || timed
      if (reason) return Promise.reject(new LeftOut(reason))
    }
    // A timed quiz needs no extra question, as its preflight form asks the same.
    if (!attempt && single === true && before.length && !quiz.timelimit) await this.#askToBegin(at)

    // These reads start before a new attempt, so that they take little of its time.
    const earlier = Promise.all([
      this.#fetchGrades(quiz, siteId).catch(ignore('read the results')),
      this.#downloadAttempts(quiz, before.filter(hasEnded), {}, siteId),
    ])
    earlier.catch(ignore('read the earlier attempts'))
    if (needsOnlyResults) return earlier.then(() => versionOf(before))
    const title = single ? 'qx.core.download' : undefined
    const request = { quiz, rules, attempt, siteId }
    const opened = await gatherPreflightData(this.qx, request, title)
    const open = attempt ? before.filter((each) => !hasEnded(each)) : [opened.attempt]
    const [attempts] = await Promise.all([
      attempt ? before : this.#afterStart(at, quiz),
      this.#downloadAttempts(quiz, open, opened.preflight, siteId),
      earlier,
    ])
    await this.#noteSynchronised(quiz, siteId).catch(ignore('store the synchronisation time'))
    return versionOf(attempts)
  }

  /** Asks whether to begin an attempt. Rejects when the user declines, or has left the account. */
  async #askToBegin({ site }: Place): Promise<void> {
    const isTheirs = accountIdOf(site.getId()) === this.qx.$qxSite.getId()
    const isAgreed = isTheirs && userConfirms(this.qx, 'qxa.mod_quiz.confirmdownloadfinished')
    if (!(await isAgreed)) return Promise.reject(qxCoreDontShowError)
  }

  async #fetchOverview(id: number, siteId: string) {
    const how = fromSite(siteId)
    const [access, attempts, next] = await Promise.all([
      this.service.getQuizAccessInformation(id, how),
      this.service.getUserAttempts(id, how),
      this.service.getAttemptAccessInformation(id, 0, how),
      this.service.getQuizRequiredQtypes(id, how).catch(ignore('read the question types')),
    ])
    return { rules: access.activerulenames, attempts, obstacles: next.preventnewattemptreasons }
  }

  /** Reads again what the start of an attempt has changed. */
  async #afterStart(at: Place, { id }: QuizRecord): Promise<Attempt[]> {
    const how = fromSite(at.site.getId())
    const [attempts] = await Promise.all([
      this.service.getUserAttempts(id, how),
      this.service.getAttemptAccessInformation(id, 0, how),
      this.noteNewAttempt(at),
    ])
    return attempts
  }

  async #fetchGrades(quiz: QuizRecord, siteId: string) {
    const how = fromSite(siteId)
    const [best, item] = await Promise.all([
      this.service.getUserBestGrade(quiz.id, how),
      this.service.getGradeFromGradebook(quiz, how).catch(ignore('read the gradebook')),
      this.service.getCombinedReviewOptions(quiz.id, how),
    ])
    const grade = gradebookGrade(item, best)
    if (grade === undefined) return
    await this.service.getFeedbackForGrade(quiz.id, grade, how).catch(ignore('read the feedback'))
  }

  #downloadAttempts(quiz: QuizRecord, attempts: Attempt[], data: PreflightData, siteId: string) {
    const download = async (attempt: Attempt) => {
      const questions = await this.#readAttempt(quiz, attempt, data, siteId)
      await this.#queueQuestionFiles(quiz, questions, siteId)
    }
    return Promise.all(attempts.map(download))
  }

  /** Reads an attempt's pages. Resolves with the questions, whose files are still to be downloaded. */
  async #readAttempt(
    quiz: QuizRecord,
    attempt: Attempt,
    data: PreflightData,
    siteId: string,
  ): Promise<QuizQuestion[]> {
    if (isAttemptFinished(attempt.state)) return this.#readReview(quiz, attempt, siteId)
    const how = fromSite(siteId)
    const pages = attempt.state === ATTEMPT_IN_PROGRESS ? undefined : []
    const [questions] = await Promise.all([
      this.service.getAllQuestionsData(quiz, attempt, data, pages, how),
      this.service.getAttemptAccessInformation(quiz.id, attempt.id, how),
      this.service.getAttemptSummary(attempt.id, data, how),
    ])
    return [...questions.values()]
  }

  /** Reads an attempt's review. Resolves with no questions if the site refuses it. */
  async #readReview(quiz: QuizRecord, attempt: Attempt, siteId: string) {
    const how = fromSite(siteId)
    const grade = rescaleGrade(attempt.sumgrades, quiz)
    const read = (page: number) =>
      this.service.getAttemptReview(attempt.id, page, how).catch(ignore('read the review'))
    const [whole] = await Promise.all([
      read(allPages),
      ...getPagesFromLayout(attempt.layout).map(read),
      grade !== undefined &&
        this.service.getFeedbackForGrade(quiz.id, grade, how).catch(ignore('read the feedback')),
    ])
    return whole?.questions ?? []
  }

  #queueQuestionFiles({ coursemodule }: QuizRecord, questions: QuizQuestion[], siteId: string) {
    const { $qxQuestionHelper: helper } = this.qx
    return Promise.all(
      questions.map((each) =>
        helper.prefetchQuestionFiles(each, siteId, this.component, coursemodule),
      ),
    )
  }

  async #noteSynchronised({ id }: QuizRecord, siteId: string) {
    const { $qxaModQuizSync: sync } = this.qx
    if (!(await sync.hasDataToSync(id, siteId))) await sync.setSyncTime(id, siteId)
  }

  /** Marks the quiz as not downloaded if no attempt is open: there is nothing to play offline. */
  async #correctStatus({ coursemodule }: QuizRecord, attempts: Attempt[], siteId: string) {
    const { $qxFilepool: pool } = this.qx
    const owner = [siteId, this.component, coursemodule] as const
    const { revision, timemod } = versionOf(attempts)
    // Sets another status first: the pool ignores a call that keeps the status, and with it the new version.
    await pool.storePackageStatus(...owner, qxCoreOutdated)
    const status = findUnfinished(attempts) ? qxCoreDownloaded : qxCoreNotDownloaded
    await pool.storePackageStatus(...owner, status, revision, timemod)
  }

  #getQuiz({ module, courseId, site }: Place) {
    return this.service.getQuiz(courseId, module.id, { siteId: site.getId() })
  }

  async #getQuizIdFromModule(at: Place): Promise<number> {
    return at.module.instance || (await this.#getQuiz(at)).id
  }

  async #getAttempts(at: Place): Promise<Attempt[]> {
    const quizId = await this.#getQuizIdFromModule(at)
    return this.service.getUserAttempts(quizId, { siteId: at.site.getId() })
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModQuizPrefetchHandler: QuizPrefetch
  }
}
