import { defineActivity } from '@/core/components/course/activity/define'
import { Book } from './book'
import { BookPrefetch } from './prefetch'

export const book = defineActivity({
  type: 'book',
  services: { $qxaModBook: Book, $qxaModBookPrefetchHandler: BookPrefetch },
  screens: { index: () => import('./screens/index.vue') },
})
