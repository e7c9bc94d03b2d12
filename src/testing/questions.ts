import { h, nextTick, shallowRef } from 'vue'
import { expect, vi } from 'vitest'
import { page, type Locator } from 'vitest/browser'
import '@/theme/theme.css'
import type { Services } from '@/kernel/services'
import type { Answers } from '@/core/components/question/answers'
import type { Question } from '@/core/components/question/types'
import QxQuestion from '@/core/components/question/ui/QxQuestion.vue'
import * as site from '../../practice-site/questions/index.ts'
import { mountForTest } from './mount'
import { practiceSite } from './practice-site'

const component = 'qxaModQuiz'
const attemptId = 7

/** The URL of one of the practice site's assets, as a question shows it. */
function assetUrl(name: string): string {
  return new URL(`/practice-site/assets/${name}`, location.href).href
}

/**
 * Questions of the practice site's bank in a real form, with the least that a quiz does around them.
 * Needs a signed-in site. Field names begin like "q7:1_".
 */
export class QuestionForm {
  readonly usage: site.Usage
  readonly abort = vi.fn()
  /** Changes a question on its way from the site. */
  alter = (question: Question) => question
  readonly #questions = shallowRef<Question[]>([])
  readonly #host: HTMLElement
  #readyCount = 0

  constructor(
    private readonly qx: Services,
    questions: site.BankQuestion[],
    private readonly options: { behaviour?: string; offline?: boolean } = {},
  ) {
    this.usage = site.startUsage(attemptId, this.#behaviour, questions)
    const props = {
      component,
      attemptId,
      offlineEnabled: options.offline,
      onAbort: this.abort,
      onReady: () => this.#readyCount++,
      onButtonClicked: (name: string, value: string) => this.send({ [name]: value }),
    }
    const section = (question: Question) =>
      h('section', { key: question.slot }, h(QxQuestion, { ...props, question }))
    this.#host = mountForTest(qx, { render: () => h('form', this.#questions.value.map(section)) })
  }

  /** The section of one question. */
  slot(number = 1): Locator {
    return page.elementLocator(this.#host.querySelectorAll('form > section')[number - 1])
  }

  get answers(): Answers {
    return this.qx.$qxQuestionHelper.getAnswersFromForm(this.#host.querySelector('form'))
  }

  /** Shows the questions anew, as the site has them now. */
  async show(): Promise<this> {
    const { $qxQuestionDelegate: types, $qxQuestionBehaviourDelegate: behaviours } = this.qx
    await Promise.all([types.updateHandlers(), behaviours.updateHandlers()])
    const questions = this.usage.slots.map((_, index) => this.#describe(index + 1))
    this.#readyCount = 0
    this.#questions.value = questions
    await expect.poll(() => this.#readyCount).toBe(questions.length)
    await nextTick()
    return this
  }

  /** Has the site process the form, and shows the result. */
  async send(button: Answers = {}) {
    const answers = Object.entries({ ...(await this.#preparedAnswers()), ...button })
    site.processAnswers(
      this.usage,
      answers.map(([name, value]) => ({ name, value: String(value) })),
    )
    await this.show()
  }

  /** Sends the form, finishes the attempt and shows its review. */
  async finish() {
    await this.send()
    site.finishUsage(this.usage)
    await this.show()
  }

  /** Stores the form on the device. Resolves with each question's new state, or false for none. */
  async store(): Promise<(string | false)[]> {
    const { $qxQuestion: store, $qxQuestionBehaviourDelegate: behaviours } = this.qx
    const all = await this.#preparedAnswers()
    const determineState = async (question: Question) => {
      const own = Object.entries(all)
        .filter(([name]) => store.getQuestionSlotFromName(name) === question.slot)
        .map(([name, value]) => ({ name, value }))
      const answered = { ...question, answers: store.convertAnswersArrayToObject(own, true) }
      const state = await behaviours.determineQuestionState(
        this.#behaviour,
        component,
        attemptId,
        answered,
      )
      return state && state.name
    }
    const states = await Promise.all(this.#questions.value.map(determineState))
    await store.saveAnswers(component, 1, attemptId, 3, all)
    return states
  }

  #preparedAnswers(): Promise<Answers> {
    const { $qxQuestionHelper: helper } = this.qx
    return helper.prepareAnswers(this.#questions.value, this.answers, !!this.options.offline)
  }

  #describe(slot: number): Question {
    const options = { siteUrl: practiceSite.url, fileUrl: assetUrl, canRedo: true }
    const described = site.describeQuestion(this.usage, slot, options)
    const question = this.alter({ ...described, preferredBehaviour: this.#behaviour })
    this.qx.$qxQuestionHelper.extractQuestionInfoBox(question, '.info')
    return Object.freeze(question)
  }

  get #behaviour(): string {
    return this.options.behaviour ?? 'deferredfeedback'
  }
}
