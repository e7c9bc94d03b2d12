/** An injected fault. Its effects can be combined. */
export interface Fault {
  /** Matches a part of the URL or function name; without it, every request. */
  on?: string
  /** How many requests it affects; without it, all until the faults are cleared. */
  times?: number
  /** Only every n-th request is affected. */
  every?: number
  /** How many requests have matched so far. */
  matched?: number
  /** Milliseconds before the answer. */
  delay?: number
  /** The request waits, unhandled, until the faults are cleared. */
  hold?: boolean
  /** An error in the endpoint's own format. */
  refuse?: { errorcode: string; message?: string }
  /** An HTTP status in place of the answer, such as 404 or 429. */
  status?: number
  /** With `status`: the JSON body, such as a gateway's error page under 200. */
  body?: unknown
  /** With `status`: an HTML body in its place; an empty one too. */
  page?: string
  /** With `status`: the site handles the request all the same, as when a gateway has timed out. */
  late?: boolean
  /** With a `status` of 3xx: where the redirect leads. */
  location?: string
  /** Seconds, sent as "Retry-After". */
  retryAfter?: number
  /** The connection breaks in the middle of the answer. */
  cut?: boolean
  /** The site handles the request, but its answer never arrives. */
  lose?: boolean
  /** The connection stays open, but no answer ever comes. Without a `status` the site handles the request. */
  silent?: boolean
  /** Bytes per second. */
  speed?: number
  /** The body has the right length but corrupted bytes. */
  damaged?: boolean
}

/** Merges the faults that match a request, and counts each down once. */
export function strike(faults: Fault[], address: string, called = ''): Omit<Fault, 'on' | 'times'> {
  const matching = faults.filter(
    ({ on = '', times = 1 }) => times > 0 && (address.includes(on) || called.includes(on)),
  )
  for (const fault of matching) fault.matched = (fault.matched ?? 0) + 1
  const struck = matching.filter(({ matched = 0, every = 1 }) => matched % every === 0)
  for (const fault of struck) if (fault.times !== undefined) fault.times -= 1
  return Object.assign({}, ...struck)
}
