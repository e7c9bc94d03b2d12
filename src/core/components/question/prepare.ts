import type { Component } from 'vue'
import { ExpectedError, logFailure } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { escapeHTML } from '@/core/text/markup'
import { reduceOptions } from '@/core/text/multilang'
import { convertAnswersArrayToObject, type Answers } from './answers'
import {
  extractQbehaviourRedoButton,
  extractQuestionComment,
  extractQuestionFeedback,
  extractQuestionScripts,
  getQuestionSequenceCheckFromHtml,
  getValidationErrorFromHtml,
  removeControlsArea,
} from './extract'
import { loadLocalAnswersInHtml } from './form'
import type { Field, Question, ShownQuestion } from './types'

export interface PreparedQuestion {
  question: ShownQuestion
  seqCheck: Field
  typeComponent: Component
  behaviourComponents: Component[]
}

/** Thrown when the stored answers are unreadable: shown without them, the question would overwrite them. */
export class StoredAnswersError extends ExpectedError {}

/** The attempt whose stored answers are to be shown. */
interface OfflineAttempt {
  component: string
  attemptId: number
}

/**
 * Takes a copy of a question apart and loads its components. Resolves with nothing for an unsupported type.
 * Rejects with a `StoredAnswersError` when only this question cannot be shown, and with anything else, such
 * as a text for the user, when the attempt cannot go on.
 */
export async function prepareQuestion(
  qx: Services,
  original: Question,
  offline?: OfflineAttempt,
): Promise<PreparedQuestion | undefined> {
  const { $qxQuestionDelegate: types, $qxQuestionBehaviourDelegate: behaviours } = qx
  const question: ShownQuestion = { ...original }
  const typeDirective = types.getDirectiveForQuestion(question)
  if (!typeDirective) return undefined
  extractQuestionScripts(question)
  question.html = reduceOptions(question.html, qx.$qxLang.shown)

  const preferredBehaviour = question.preferredBehaviour ?? ''
  const behaviour = types.getBehaviourForQuestion(question, preferredBehaviour)
  if (!behaviours.isBehaviourSupported(behaviour)) {
    const reason = qx.$qxLang.instant('qxa.mod_quiz.errorbehaviournotsupported')
    return Promise.reject(`${reason} ${escapeHTML(behaviour)}`)
  }
  // Read before the stored answers are written in: they hold an older sequence check.
  const seqCheck = getQuestionSequenceCheckFromHtml(question.html)
  if (!seqCheck) throw new ExpectedError('The question has no sequence check.')

  question.localAnswers = offline ? await readLocalAnswers(qx, offline, question.slot) : {}
  const behaviourDirectives = behaviours.handleQuestion(question, preferredBehaviour) ?? []
  extractQbehaviourRedoButton(question)
  removeControlsArea(question)
  question.validationError = getValidationErrorFromHtml(question.html)
  loadLocalAnswersInHtml(question)
  extractQuestionFeedback(question)
  extractQuestionComment(question)

  const [typeComponent, ...behaviourComponents] = await Promise.all(
    [typeDirective, ...behaviourDirectives].map((name) => qx.$qxQuestionComponents.load(name)),
  )
  return { question, seqCheck, typeComponent, behaviourComponents }
}

async function readLocalAnswers(
  qx: Services,
  { component, attemptId }: OfflineAttempt,
  slot: number,
): Promise<Answers> {
  try {
    const stored = await qx.$qxQuestion.getQuestionAnswers(component, attemptId, slot)
    return convertAnswersArrayToObject(stored, true)
  } catch (cause) {
    logFailure('Could not read stored answers', cause)
    throw new StoredAnswersError('The stored answers cannot be read.', { cause })
  }
}
