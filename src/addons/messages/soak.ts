import type { SoakKind } from '@/testing/soak/kind'
import { qxaMessagesComponent, qxaMessagesOfflineMessagesStore } from './constants'

/** Tomás (7) has blocked the student, and refuses her messages. */
const recipients = [5, 5, 6, 7]

const messages: SoakKind<{ to: number }> = {
  name: 'message',
  writes: ['core_message_send_instant_messages'],
  stores: [qxaMessagesOfflineMessagesStore],

  async act({ qx, random, mark: newMark, save, discard }) {
    const { $qxaMessages: messages, $qxaMessagesOffline: offline } = qx
    const to = random.pick(recipients)
    const [waiting] = random.some(await offline.getMessages(to), 1)
    if (waiting && random.chance(0.2)) {
      const { smallmessage: text, timecreated } = waiting
      return discard(text, () => offline.deleteMessage(to, text, timecreated))
    }
    // The conversation does not wait for one message before it takes the next.
    const sendings = Array.from({ length: random.int(1, 3) }, () => {
      const mark = newMark()
      const warnsAt = { component: qxaMessagesComponent, id: to }
      return save({ mark, slot: mark, data: { to }, warnsAt }, () => messages.sendMessage(to, mark))
    })
    return Promise.all(sendings)
  },

  find: ({ mark, userid, data }, state) =>
    state.messages.filter(
      ({ useridfrom, useridto, text }) =>
        useridfrom === userid && useridto === data.to && text.includes(mark),
    ),
}

export default [messages]
