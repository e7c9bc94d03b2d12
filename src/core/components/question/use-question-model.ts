import { useServices } from '@/kernel/vue'
import type { QuestionProps, ShownQuestion } from './types'

/**
 * Reads the model of a type's component from its question, once. When `read` returns nothing, the
 * user is told and the question is aborted.
 */
export function useQuestionModel<Model>(
  props: QuestionProps,
  read: (question: ShownQuestion) => Model | undefined,
): Model | undefined {
  const qx = useServices()
  const model = read(props.question)
  if (!model) {
    const { type, slot } = props.question
    const log = qx.$qxLog.getInstance('qxQuestion')
    log.warn('Aborting because of an error parsing question.', type, slot)
    qx.$qxQuestionHelper.showDirectiveError(props)
  }
  return model
}
