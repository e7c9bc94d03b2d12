/** A site's no, told to the caller in the form of the endpoint that was asked. */
export class Refusal extends Error {
  constructor(
    readonly errorcode: string,
    message: string,
    /** HTTP status where the endpoint tells failures that way. */
    readonly status = 403,
  ) {
    super(message)
  }
}

/** The element of a list that a request names, or the refusal that it does not exist. */
export function need<T>(found: T | undefined, what: string): T {
  if (found === undefined) {
    throw new Refusal('invalidrecord', `Can't find data record: ${what}`, 404)
  }
  return found
}
