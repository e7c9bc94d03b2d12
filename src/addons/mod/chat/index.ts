import { defineActivity } from '@/core/components/course/activity/define'
import { Chat } from './chat'

export const chat = defineActivity({
  type: 'chat',
  services: { $qxaModChat: Chat },
  screens: {
    index: () => import('./screens/index.vue'),
    chat: () => import('./screens/chat.vue'),
  },
})
