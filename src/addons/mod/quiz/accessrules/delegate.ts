import type { Component } from 'vue'
import { ignore } from '@/kernel/log'
import type { HandlerSource } from '@/kernel/resolve'
import { HandlerRegistry, type Handler } from '@/core/sites/handler-registry'
import type { Attempt } from '../attempts'
import type { PreflightData } from '../online'
import type { QuizRecord } from '../wire'

/** What the component of a rule's form is given. It writes into `data`. */
export interface RuleFormProps {
  quiz: QuizRecord
  /** Absent when a new attempt is about to start. */
  attempt?: Attempt
  data: PreflightData
}

type FormLoader = () => Promise<{ default: Component }>

/** `prefetch`: for a download or a synchronisation, rather than for playing. */
export type CheckArguments = [
  quiz: QuizRecord,
  attempt?: Attempt,
  prefetch?: boolean,
  siteId?: string,
]
export type DataArguments = [
  quiz: QuizRecord,
  attempt: Attempt | undefined,
  preflightData: PreflightData,
  prefetch?: boolean,
  siteId?: string,
]
type DataHook = (...about: DataArguments) => unknown

/** One access rule. A rule that only the site enforces needs no operation at all. */
export interface AccessRuleHandler extends Handler {
  /** Whether the user has to fill in the rule's form first. */
  isPreflightCheckRequired?(...about: CheckArguments): boolean | Promise<boolean>
  /** The name under which its form is registered. */
  getPreflightDirectiveName?(): string
  /** Adds the values that need no form. */
  getFixedPreflightData?: DataHook
  notifyPreflightCheckPassed?: DataHook
  /** The site has refused a call with this data. */
  notifyPreflightCheckFailed?: DataHook
  /** The user has closed the form without sending it. */
  cleanPreflight?(data: PreflightData): void
  /** The times are seconds. */
  shouldShowTimeLeft?(attempt: Attempt, endTime: number, timeNow: number): boolean
}

type HookName =
  'getFixedPreflightData' | 'notifyPreflightCheckPassed' | 'notifyPreflightCheckFailed'

/** The access rules by their names on the site. Operations skip the rules that have no handler. */
export class AccessRulesDelegate extends HandlerRegistry<AccessRuleHandler> {
  protected override readonly kind = 'quiz access rule'
  readonly #forms = new Map<string, FormLoader>()

  /** Returns false, and keeps the first handler, when the rule is taken. */
  registerHandler(_addon: string, rule: string, handler: HandlerSource<AccessRuleHandler>) {
    return this.register(rule, handler)
  }

  /** The component takes `RuleFormProps`. */
  registerForm(name: string, load: FormLoader) {
    this.#forms.set(name, load)
  }

  getForm(name: string): FormLoader | undefined {
    return this.#forms.get(name)
  }

  getAccessRuleHandler(rule: string): AccessRuleHandler | undefined {
    return this.get(rule)
  }

  isAccessRuleSupported(rule: string): boolean {
    return this.has(rule)
  }

  /** The handlers whose form the user has to fill in. One that fails requires nothing. */
  async findRequiringCheck(
    rules: string[],
    ...about: CheckArguments
  ): Promise<AccessRuleHandler[]> {
    const [, , prefetch] = about
    const handlers = this.#handlersOf(rules, prefetch)
    const ask = async (handler: AccessRuleHandler) => handler.isPreflightCheckRequired?.(...about)
    const answers = await Promise.all(
      handlers.map((handler) => ask(handler).catch(ignore('ask an access rule'))),
    )
    return handlers.filter((_, index) => answers[index])
  }

  async isPreflightCheckRequired(rules: string[], ...about: CheckArguments): Promise<boolean> {
    return (await this.findRequiringCheck(rules, ...about)).length > 0
  }

  getFixedPreflightData(rules: string[], ...about: DataArguments) {
    return this.#callAll('getFixedPreflightData', rules, about)
  }

  /** Whether the site may refuse what one of the rules gives it, such as a password. */
  hasRefusable(rules: string[], prefetch?: boolean): boolean {
    return this.#handlersOf(rules, prefetch).some((each) => each.notifyPreflightCheckFailed)
  }

  notifyPreflightCheckPassed(rules: string[], ...about: DataArguments) {
    return this.#callAll('notifyPreflightCheckPassed', rules, about)
  }

  notifyPreflightCheckFailed(rules: string[], ...about: DataArguments) {
    return this.#callAll('notifyPreflightCheckFailed', rules, about)
  }

  shouldShowTimeLeft(rules: string[], attempt: Attempt, endTime: number, timeNow: number): boolean {
    return rules.some((rule) =>
      this.getAccessRuleHandler(rule)?.shouldShowTimeLeft?.(attempt, endTime, timeNow),
    )
  }

  /** Calls one hook of every rule that has it. Never rejects. */
  async #callAll(hook: HookName, rules: string[], about: DataArguments) {
    const call = async (handler: AccessRuleHandler) => handler[hook]?.(...about)
    const [, , , prefetch] = about
    const handlers = this.#handlersOf(rules, prefetch)
    await Promise.all(handlers.map((handler) => call(handler).catch(ignore(`run ${hook}`))))
  }

  /**
   * The rules' handlers. A download or synchronisation may be for another site, and so also gets those that
   * the current site disables.
   */
  #handlersOf(rules: string[], prefetch = false): AccessRuleHandler[] {
    return rules.flatMap((rule) => (prefetch ? this.getRegistered(rule) : this.get(rule)) ?? [])
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModQuizAccessRulesDelegate: AccessRulesDelegate
  }
}
