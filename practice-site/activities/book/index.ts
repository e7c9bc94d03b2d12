/*
 * Defines the book activity: its contents are the table of contents followed by the chapter files,
 * and its functions list the books and record views.
 */
import { define } from '../../functions/define.ts'
import { int, optional } from '../../parameters.ts'
import type { Activity } from '../activity.ts'
import {
  defineList,
  describeInstance,
  fileContents,
  openInstance,
  reportView,
  structureContent,
} from '../modules.ts'
import { seedBooks } from './content.ts'

export const book: Activity = {
  type: 'book',
  seed: seedBooks,
  contents: (call, module) => [structureContent(module), ...fileContents(call, module, 'chapter')],
  functions: {
    mod_book_get_books_by_courses: defineList('book', 'books', describeInstance),
    mod_book_view_book: define(
      { bookid: int, chapterid: optional(int, 0) },
      (call, { bookid, chapterid }) => {
        const module = openInstance(call, 'book', bookid)
        // Takes the numbers from the stored paths, here 1, 2 and 3, so chapter 3 is the last.
        // Without a structure the last id is NaN, which matches no chapter.
        const chapterIds = module.structure?.match(/\d+(?=\/index\.html)/g) ?? []
        // A book counts as viewed at its last chapter.
        if (chapterid === Number(chapterIds.at(-1))) reportView(call, module)
        return { status: true, warnings: [] }
      },
    ),
  },
}
