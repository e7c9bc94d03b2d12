import type { Module } from '@/kernel/module'
import { QuestionBehaviourDelegate } from './behaviour-delegate'
import { QuestionComponents } from './components'
import { QuestionDelegate } from './delegate'
import { QuestionHelper } from './helper'
import { Questions } from './question'
import { questionStores } from './stores'

/** The question engine: shows the site's questions in a form, and keeps answers given offline. */
export const question: Module = {
  name: 'qx.core.question',
  services: {
    $qxQuestion: Questions,
    $qxQuestionBehaviourDelegate: QuestionBehaviourDelegate,
    $qxQuestionComponents: QuestionComponents,
    $qxQuestionDelegate: QuestionDelegate,
    $qxQuestionHelper: QuestionHelper,
  },
  configure(qx) {
    qx.$qxSitesFactory.registerStores(questionStores)
  },
}
