import type { ContentRecord } from '../../../core/components/course/activity/content/wire.ts'
import type {} from '../../../core/sites/wire.ts'

declare module '../../../core/sites/wire.ts' {
  interface Answers {
    mod_book_get_books_by_courses: { books: ContentRecord[] }
    mod_book_view_book: { status: boolean }
  }
}
