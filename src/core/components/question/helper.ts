import type { Services } from '@/kernel/services'
import { extractDownloadableFilesFromHtml } from '@/core/util/html'
import type { Answers } from './answers'
import * as correctness from './correctness'
import * as extract from './extract'
import * as form from './form'
import * as models from './models'
import { getState } from './states'
import type { Question, QuestionProps } from './types'

/** The owner of a question's files in the file pool when the caller names none. */
export const qxQuestionComponent = 'qxQuestion'

/** Milliseconds during which an error message is the only one: a page may have several unreadable questions. */
const errorPause = 500

/** Reads the site's question HTML and the user's answers, for the quiz and for plug-ins. */
export class QuestionHelper {
  #lastErrorTime = -Infinity

  constructor(private readonly qx: Services) {}

  readonly extractQbehaviourButtons = extract.extractQbehaviourButtons
  readonly extractQbehaviourCBM = extract.extractQbehaviourCBM
  readonly extractQbehaviourRedoButton = extract.extractQbehaviourRedoButton
  readonly extractQbehaviourSeenInput = extract.extractQbehaviourSeenInput
  readonly extractQuestionComment = extract.extractQuestionComment
  readonly extractQuestionFeedback = extract.extractQuestionFeedback
  readonly extractQuestionInfoBox = extract.extractQuestionInfoBox
  readonly extractQuestionScripts = extract.extractQuestionScripts
  readonly getQuestionAttachmentsFromHtml = extract.getQuestionAttachmentsFromHtml
  readonly getQuestionSequenceCheckFromHtml = extract.getQuestionSequenceCheckFromHtml
  readonly getValidationErrorFromHtml = extract.getValidationErrorFromHtml

  readonly getAllInputNamesFromHtml = form.getAllInputNamesFromHtml
  readonly getAnswersFromForm = form.getAnswersFromForm
  readonly loadLocalAnswersInHtml = form.loadLocalAnswersInHtml

  readonly directiveInit = models.directiveInit
  readonly inputTextDirective = models.inputTextDirective
  readonly matchingDirective = models.matchingDirective
  readonly multiChoiceDirective = models.multiChoiceDirective

  readonly replaceCorrectnessClasses = correctness.replaceCorrectnessClasses
  readonly replaceFeedbackClasses = correctness.replaceFeedbackClasses
  readonly treatCorrectnessIcons = (host: QuestionProps, element: Element) =>
    correctness.treatCorrectnessIcons(this.qx, host, element)

  getQuestionStateClass(name: string | undefined): string {
    return getState(name)?.class ?? ''
  }

  /** Whether HTML refers to files in a draft area of the current site. */
  hasDraftFileUrls(html: string): boolean {
    const siteUrl = this.qx.$qxSite.getURL() ?? ''
    return html.includes(`${siteUrl.replace(/\/$/, '')}/draftfile.php`)
  }

  /** Tells the user that a question cannot be shown, and aborts it. */
  showDirectiveError(host: Pick<QuestionProps, 'abort'>, error?: string) {
    const now = performance.now()
    if (now - this.#lastErrorTime > errorPause) {
      this.#lastErrorTime = now
      const { $qxLang: language, $qxUtil: util } = this.qx
      util.showErrorModal(error || language.instant('qx.question.errorunreadable'))
    }
    host.abort()
  }

  /** Lets every question's type adjust a page's answers, in place, before they are saved. */
  async prepareAnswers(
    questions: Question[],
    answers: Answers,
    offline: boolean,
    siteId = this.qx.$qxSite.getId(),
  ): Promise<Answers> {
    const failures: unknown[] = []
    const prepare = (question: Question) =>
      this.qx.$qxQuestionDelegate
        .prepareAnswersForQuestion(question, answers, offline, siteId)
        .catch((failure) => failures.push(failure))
    await Promise.all(questions.map(prepare))
    return failures.length ? Promise.reject(failures.at(-1)) : answers
  }

  async prefetchQuestionFiles(
    question: Question,
    siteId?: string,
    component?: string,
    componentId?: number | string,
  ): Promise<void> {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    // The file pool would refuse even a theme image, and fail the whole download with it.
    if (!site.canDownloadFiles()) return
    const owner = component || qxQuestionComponent
    const ownerId = component ? componentId : question.id
    const urls = extractDownloadableFilesFromHtml(question.html).filter((url) => !isFlagIcon(url))
    const files = urls.map((fileurl) => ({ fileurl }))
    await this.qx.$qxFilepool.addFilesToQueueByUrl(site.getId(), files, owner, ownerId)
  }
}

function isFlagIcon(url: string): boolean {
  return url.includes('theme/image.php') && url.includes('flagged')
}

declare module '@/kernel/services' {
  interface Services {
    $qxQuestionHelper: QuestionHelper
  }
}
