import type { Tour } from '#tour'

export default {
  async 'chatting with the teacher'(app) {
    await app.signIn('student')
    await app.openActivity('Ask me on Thursdays')
    await app.stop('activity')
    await app.click('Click here to enter the chat now')
    await app.see('has just entered this chat')

    const [chat] = app.site.state.chats
    const timestamp = (chat.messages.at(-1)?.timestamp ?? 0) + 1
    chat.sessions.push({ chatsid: 'amara', userid: 4, lastping: timestamp + 600 })
    chat.messages.push({ userid: 4, system: false, message: 'beep 3', timestamp })
    await app.click('Current users')
    await app.stop('users')
    await app.click('Talk')
    await app.page.keyboard.type('Is the laboratory open today?')
    await app.click('Send')
    await app.see('To Amara Osei: Is the laboratory open today?')
    await app.stop('room')
    await app.goOffline()
    await app.see('You must be online to send messages')
    await app.stop('offline')
  },
} satisfies Tour
