/** Seconds at the start of the day that lies so many days ahead, so that the site is never old. */
export function day(ahead: number): number {
  return new Date().setHours(0, 0, 0, 0) / 1000 + ahead * 86400
}
