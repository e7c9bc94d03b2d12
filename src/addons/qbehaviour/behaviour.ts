import type { Services } from '@/kernel/services'
import type { QuestionBehaviourHandler } from '@/core/components/question/behaviour-delegate'
import type { ComponentLoader } from '@/core/components/question/components'
import { extractQbehaviourButtons } from '@/core/components/question/extract'
import type { ShownQuestion } from '@/core/components/question/types'

/** A behaviour that shows none of the site's controls. */
export class Behaviour implements QuestionBehaviourHandler {
  /** The components that `handleQuestion` may name. */
  readonly components: Record<string, ComponentLoader> = {}

  constructor(protected readonly qx: Services) {}

  handleQuestion(_question: ShownQuestion): string[] | undefined {
    return undefined
  }
}

/** The site judges an answer when a button is pressed, so offline the state never changes. */
export class ButtonBehaviour extends Behaviour {
  override handleQuestion(question: ShownQuestion): undefined {
    extractQbehaviourButtons(question)
  }
}
