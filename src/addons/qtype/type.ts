import type { Module } from '@/kernel/module'
import type { ServiceClass, Services } from '@/kernel/services'
import { compareAllAnswers, type Answers } from '@/core/components/question/answers'
import type { ComponentLoader } from '@/core/components/question/components'
import type { QuestionTypeHandler, Verdict } from '@/core/components/question/delegate'
import type { Question } from '@/core/components/question/types'
import { sameAtKeyMissingIsBlank } from '@/core/util/records'

export abstract class QuestionType implements QuestionTypeHandler {
  /** The name of its component, such as "qxa-qtype-essay". */
  abstract readonly element: string
  abstract readonly component: ComponentLoader

  constructor(protected readonly qx: Services) {}

  getDirectiveName(): string {
    return this.element
  }
}

/** A type with one field, "answer". The text "0" is an answer: it is the value of the first choice. */
export abstract class SingleFieldType extends QuestionType {
  isCompleteResponse(question: Question, answers: Answers): Verdict {
    return this.isGradableResponse(question, answers)
  }

  isGradableResponse(_question: Question, { answer }: Answers): boolean {
    return !!answer
  }

  isSameResponse(_question: Question, prevAnswers: Answers, newAnswers: Answers): boolean {
    return sameAtKeyMissingIsBlank(prevAnswers, newAnswers, 'answer')
  }
}

/** A type with a field for each of its parts, in which "0" means that nothing is chosen. */
export abstract class MultiPartType extends QuestionType {
  /** With "countback", the mark of each part depends on the try from which on it was right. */
  getBehaviour(_question: Question, behaviour: string): string {
    return behaviour === 'interactive' ? 'interactivecountback' : behaviour
  }

  isCompleteResponse(_question: Question, answers: Answers): boolean {
    return Object.values(answers).every(isChosen)
  }

  isGradableResponse(_question: Question, answers: Answers): boolean {
    return Object.values(answers).some(isChosen)
  }

  isSameResponse(_question: Question, prevAnswers: Answers, newAnswers: Answers): boolean {
    return compareAllAnswers(prevAnswers, newAnswers)
  }
}

function isChosen(value: unknown): boolean {
  return !!value && value !== '0'
}

/** The add-on of one question type. `service` is like "$qxaQtypeEssayHandler". */
export function defineQuestionType(
  type: string,
  service: string,
  Handler: ServiceClass<QuestionType>,
  otherServices?: Module['services'],
): Module {
  return {
    name: `qx.addons.qtype_${type}`,
    services: { [service]: Handler, ...otherServices },
    configure(qx) {
      const addon = service.replace(/^\$|Handler$/g, '')
      const { element, component } = qx.$qxInjector.get(service) as QuestionType
      qx.$qxQuestionDelegate.registerHandler(addon, `qtype_${type}`, service)
      qx.$qxQuestionComponents.register(element, component)
    },
  }
}
