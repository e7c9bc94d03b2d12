/*
 * Describes the records of a chat and seeds one with a short talk from last Thursday's session.
 * The talk and the next session are placed relative to today.
 */
import type { SiteMessage } from '../../../src/addons/mod/chat/wire.ts'
import { day } from '../../content/dates.ts'
import type { SiteState } from '../../state.ts'
import { addModule } from '../seed.ts'

export interface ChatSession {
  chatsid: string
  userid: number
  /** When it last polled, in seconds. */
  lastping: number
}

export interface Chat {
  /** The module's `instance`. */
  id: number
  /** The start of the next session, in seconds. */
  chattime: number
  sessions: ChatSession[]
  messages: SiteMessage[]
}

declare module '../../state.ts' {
  interface ActivityRecords {
    chats: Chat[]
  }
}

const fivePm = 17 * 3600

export function seedChats(state: SiteState) {
  const { instance: id } = addModule(state, {
    id: 104,
    section: 10,
    instance: 1,
    modname: 'chat',
    name: 'Ask me on Thursdays',
    intro: '<p>Thursdays from 17:00 to 18:00.</p>',
  })
  // Ranges from 1 to 7 and is never 0: on a Wednesday 7 % 7 + 1 = 1, on a Thursday 6 + 1 = 7.
  const daysToThursday = ((10 - new Date().getDay()) % 7) + 1
  // On a Thursday the subtraction would give 0, today's session, which may not have begun; hence
  // the week before.
  const lastSession = day(daysToThursday === 7 ? -7 : daysToThursday - 7) + fivePm
  const talk: [userid: number, message: string][] = [
    [5, 'Do we have to know all the parts of a cell for the quiz?'],
    [4, 'The six in the book.<br>Know what each one does, not only its name.'],
    [5, 'Thank you!'],
  ]
  // The messages lie 90 seconds apart, so their times are distinct and ascending, as polling
  // needs.
  const messages = talk.map(([userid, message], index) => ({
    userid,
    message,
    system: false,
    timestamp: lastSession + 90 * index,
  }))
  state.chats = [{ id, chattime: day(daysToThursday) + fivePm, sessions: [], messages }]
}
