/** An error of the site, sent in the format of the endpoint that was called. */
export class Refusal extends Error {
  constructor(
    readonly errorcode: string,
    message: string,
    /** The HTTP status, for endpoints that report errors that way. */
    readonly status = 403,
  ) {
    super(message)
  }
}

/** Returns a looked-up record, or refuses with "invalidrecord" when it is missing. */
export function need<T>(found: T | undefined, what: string): T {
  if (found === undefined) {
    throw new Refusal('invalidrecord', `Can't find data record: ${what}`, 404)
  }
  return found
}
