import type {} from '../../../core/sites/wire.ts'

export interface BookRecord {
  id: number
  coursemodule: number
  name: string
  intro?: string
}

declare module '../../../core/sites/wire.ts' {
  interface Answers {
    mod_book_get_books_by_courses: { books?: BookRecord[] }
    mod_book_view_book: { status: boolean }
  }
}
