/*
 * Supplies the password that a quiz demands before an attempt, from a store on the device keyed by
 * quiz and site. A stored password suppresses the form and is filled into the preflight data; a
 * typed one is saved once the site has accepted it, and a refusal clears both.
 */
import type { Services } from '@/kernel/services'
import type { StoreSchema } from '@/core/database'
import { PasswordStore } from '@/core/sites/accounts/password-store'
import type { PreflightData } from '../online'
import type { AccessRuleHandler, CheckArguments, DataArguments } from './delegate'

const qxaModQuizAccessPasswordStore = 'mod_quiz_access_password'
export const passwordsSchema: StoreSchema = {
  name: qxaModQuizAccessPasswordStore,
  keyPath: 'id',
  holdsNoWork: true,
}
export const passwordForm = 'qxa-quiz-access-password-preflight'

/** Asks for a quiz's password once, and keeps it until the site refuses a call made with it. */
export class PasswordRule implements AccessRuleHandler {
  readonly #passwords: PasswordStore

  constructor(qx: Services) {
    this.#passwords = new PasswordStore(qx, qxaModQuizAccessPasswordStore)
  }

  async isPreflightCheckRequired(...[quiz, , , siteId]: CheckArguments): Promise<boolean> {
    return (await this.#passwords.find(quiz.id, siteId)) === undefined
  }

  getPreflightDirectiveName() {
    return passwordForm
  }

  async getFixedPreflightData(...[quiz, , data, , siteId]: DataArguments) {
    const stored = await this.#passwords.find(quiz.id, siteId)
    // `??=` lets a password just typed into the form win over the stored one.
    if (stored !== undefined) data.quizpassword ??= stored
  }

  async notifyPreflightCheckPassed(...[quiz, , data, , siteId]: DataArguments) {
    const { quizpassword } = data
    if (typeof quizpassword === 'string') await this.#passwords.save(quiz.id, quizpassword, siteId)
  }

  /**
   * Having this hook also makes `hasRefusable` true, so a download tries the password on an
   * existing attempt. Without the deletion, the refused value would still be in `data` at the next
   * try.
   */
  notifyPreflightCheckFailed(...[quiz, , data, , siteId]: DataArguments) {
    delete data.quizpassword
    return this.#passwords.remove(quiz.id, siteId)
  }

  cleanPreflight(data: PreflightData) {
    delete data.quizpassword
  }
}
