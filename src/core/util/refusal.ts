import { ExpectedError } from '@/kernel/log'

/** A failure whose message is for the user: templates and `String` show it like a text. */
export class ReadableError extends ExpectedError {
  override toString(): string {
    return this.message
  }
}

/**
 * A site's "no". It is made where the answer is read, and passed on unchanged, so that it differs from every
 * other failure, such as a lost connection. Those are mostly texts for the user.
 */
export class Refusal extends ReadableError {
  constructor(
    text: string,
    /**
     * - "refused": the site's verdict on what was sent or asked for
     * - "not-offered": it lacks the function, or keeps that from this account
     * - "not-listed": it has answered with a list that lacks the thing. Only this proves that the thing is gone.
     */
    readonly kind: 'refused' | 'not-offered' | 'not-listed' = 'refused',
    /** Explained in `WriteFailure`. */
    readonly advice?: string,
  ) {
    super(text)
  }
}

/** A fault of the site itself, such as of its database. It says nothing about what was sent or asked for. */
export class SiteFault extends ReadableError {}

/** Fails a read of one thing whose list the site has answered, but without that thing. */
export function rejectNotListed(): Promise<never> {
  return Promise.reject(new Refusal('', 'not-listed'))
}
