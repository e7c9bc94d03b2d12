import type { SoakKind } from '@/testing/soak/kind'
import { qxaMessagesComponent, qxaMessagesOfflineMessagesStore } from './constants'

/** Tomás (7) has blocked the student, and refuses her messages. */
const recipients = [5, 5, 6, 7]

const messages: SoakKind<{ to: number; text: string }> = {
  name: 'message',
  writes: ['core_message_send_instant_messages'],
  needsFirstLook: true,
  stores: [qxaMessagesOfflineMessagesStore],

  async act({ qx, random, mark: newMark, save, discard, pieces }) {
    const { $qxaMessages: messages, $qxaMessagesOffline: offline } = qx
    const to = random.pick(recipients)
    const [waiting] = random.some(await offline.getMessages(to), 1)
    if (waiting && random.chance(0.2)) {
      const { smallmessage: text, timecreated } = waiting
      const [first, second] = pieces.filter(({ data }) => data.text === text)
      // If several messages read alike, the test could not tell which of them was deleted.
      if (second) return
      return discard(first.mark, () => offline.deleteMessage(to, text, timecreated))
    }
    // Sends up to three at once: the conversation takes a message while earlier ones are still being sent.
    const sendings = Array.from({ length: random.int(1, 3) }, () => {
      const mark = newMark()
      const text = random.pick(['OK', '👍', mark, mark, mark, mark])
      const warnsAt = { component: qxaMessagesComponent, id: to }
      const isUnmarked = text !== mark
      const work = {
        mark,
        isUnmarked,
        slot: mark,
        data: { to, text },
        words: `${to} ${text}`,
        sentText: text,
      }
      return save({ ...work, warnsAt }, () => messages.sendMessage(to, text))
    })
    return Promise.all(sendings)
  },

  /** Deletes messages of emoji alone. Some sites never take them, and the user is told so. */
  async finish({ qx, pieces, discard }) {
    const { $qxaMessagesOffline: offline, $qxSite: site } = qx
    for (const { touserid, smallmessage, timecreated } of await offline.getAllMessages()) {
      if (await site.asSent(smallmessage)) continue
      const remove = () => offline.deleteMessage(touserid, smallmessage, timecreated)
      const alike = pieces.filter(({ data }) => data.to === touserid && data.text === smallmessage)
      for (const { mark } of alike) await discard(mark, remove)
    }
  },

  find: ({ userid, data }, state) =>
    state.messages.filter(
      ({ useridfrom, useridto, text }) =>
        useridfrom === userid && useridto === data.to && text === data.text,
    ),
}

export default [messages]
