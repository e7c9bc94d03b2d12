import type { DatabaseRecord } from './wire'

/** The date, in seconds, that keeps a database closed now: its opening ahead, or its closing past. */
export function closedBy({ timeavailablefrom, timeavailableto }: DatabaseRecord) {
  const now = Date.now() / 1000
  return {
    opens: now < timeavailablefrom ? timeavailablefrom : undefined,
    closed: timeavailableto && now > timeavailableto ? timeavailableto : undefined,
  }
}
