import type { Component } from 'vue'

/** Loads a component that takes `QuestionProps`. */
export type ComponentLoader = () => Promise<{ default: Component }>

/** The components of question types and behaviours, by the names that their handlers give. */
export class QuestionComponents {
  readonly #loaders = new Map<string, ComponentLoader>()

  /** Registers a component. If the name is taken, the first one stays. */
  register(name: string, load: ComponentLoader) {
    if (!this.#loaders.has(name)) this.#loaders.set(name, load)
  }

  async load(name: string): Promise<Component> {
    const load = this.#loaders.get(name)
    if (!load) throw new Error(`No question component is registered as '${name}'.`)
    return (await load()).default
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxQuestionComponents: QuestionComponents
  }
}
