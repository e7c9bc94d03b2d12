/*
 * Test helpers that put messages on the practice site and take over the polling timer. Seeding and
 * sending go straight to the site, past the application under test, so what then shows on screen
 * was fetched by the application itself. Polls are collected when they are scheduled and run when
 * the test says so.
 */
import { beforeEach, vi } from 'vitest'
import { Clock } from '@/core/background/clock'
import { timestamp } from '@/core/util/times'
import { practiceSite } from '@/testing/practice-site'
import { qxaMessagesPollInterval } from './constants'

export const [maya, amara, oliver, priya, tomas] = [3, 4, 5, 6, 7]

export const sendFunction = 'core_message_send_instant_messages'

/** Replaces the site's messages, read ones by default, a second apart. Nobody on the site answers. */
export async function seedMessages(lines: [from: number, to: number, unread?: boolean][]) {
  // With 3 lines the times are now - 63, now - 62 and now - 61, so the newest message is about a
  // minute old.
  const start = timestamp() - lines.length - 60
  const messages = lines.map(([useridfrom, useridto, unread], index) => ({
    ...{ id: index + 1, useridfrom, useridto, text: `Message ${index + 1}` },
    ...{ timecreated: start + index, timeread: unread ? 0 : start + index },
  }))
  await practiceSite.change({ messages, answering: { delay: null } })
}

/** Sends a message from another device. */
export async function writeAs(username: string, to: number, text: string) {
  const body = new URLSearchParams({
    wstoken: (await practiceSite.signIn(username)).token,
    wsfunction: sendFunction,
    'messages[0][touserid]': String(to),
    'messages[0][text]': text,
  })
  const address = `${practiceSite.url}/webservice/rest/server.php?kelvrawsrestformat=json`
  await fetch(address, { method: 'POST', body })
}

export async function textsOnSite(): Promise<string[]> {
  return (await practiceSite.state()).messages.map(({ text }) => text)
}

/** Lets a test fire the polls, and skips the pause between two queued messages. */
export function controlTimers() {
  const polls = new Set<() => void>()
  const { after } = Clock.prototype
  beforeEach(() => {
    polls.clear()
    vi.spyOn(Clock.prototype, 'after').mockImplementation(function (this: Clock, ms, callback) {
      // The delay tells the timers apart: a poll is held back, 1000 becomes 0, and other delays
      // pass unchanged.
      if (ms !== qxaMessagesPollInterval) return after.call(this, ms === 1000 ? 0 : ms, callback)
      polls.add(callback)
      return () => polls.delete(callback)
    })
  })
  return {
    isPolling: () => polls.size > 0,
    poll() {
      // Copied and emptied first, so a poll that schedules its successor while it runs leaves that
      // one for the next call.
      const due = [...polls]
      polls.clear()
      for (const callback of due) callback()
    },
  }
}
