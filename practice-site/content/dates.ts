/** The Unix time of midnight `ahead` days from today, so that the content never ages. */
export function day(ahead: number): number {
  return new Date().setHours(0, 0, 0, 0) / 1000 + ahead * 86400
}

/** The Unix time, in whole seconds. */
export function now(): number {
  return Math.floor(Date.now() / 1000)
}
