/** What goes wrong with the requests that it strikes. Its members work together. */
export interface Fault {
  /** Part of the address or of a function's name; without it every request is struck. */
  on?: string
  /** How many requests are struck; without it all until the faults are cleared. */
  times?: number
  /** Milliseconds before the answer. */
  delay?: number
  /** An error as the site itself would tell it. */
  refuse?: { errorcode: string; message?: string }
  /** An HTTP status in place of the answer, such as 404 or 429. */
  status?: number
  /** Seconds, sent as "Retry-After". */
  retryAfter?: number
  /** The connection breaks in the middle of the answer. */
  cut?: boolean
  /** Bytes a second. */
  speed?: number
  /** The file arrives whole, but with other bytes than it should have. */
  damaged?: boolean
}

/** Takes one strike from every fault that this request is for and joins what they do. */
export function strike(faults: Fault[], address: string, called = ''): Omit<Fault, 'on' | 'times'> {
  const struck = faults.filter(
    ({ on = '', times = 1 }) => times > 0 && (address.includes(on) || called.includes(on)),
  )
  for (const fault of struck) if (fault.times !== undefined) fault.times -= 1
  return Object.assign({}, ...struck)
}
