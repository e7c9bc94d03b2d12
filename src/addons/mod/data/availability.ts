import type { DatabaseRecord } from './wire'

/** The date, in seconds, that keeps a database closed: its opening ahead, or its closing past. */
export function closedBy({ timeavailablefrom, timeavailableto }: DatabaseRecord, now: number) {
  return {
    opens: now < timeavailablefrom ? timeavailablefrom : undefined,
    closed: timeavailableto && now > timeavailableto ? timeavailableto : undefined,
  }
}
