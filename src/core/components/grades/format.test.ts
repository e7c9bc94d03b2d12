/*
 * Checks how a site's grades report, whose cells hold HTML, becomes a table, a single grade or the
 * items of one activity. Most tests read one shared report with a category, an empty row and two
 * graded items; the others build small tables of their own. The shared report is never changed, so
 * the tests can run in any order.
 */
import { expect, test } from 'vitest'
import { formatGradesTable, getGradeRow, reduceTable } from './format'
import { moduleItemsOf } from './report'
import type { GradesTable } from './wire'

const quizLink = 'https://site.example/mod/quiz/view.php?id=7'

/**
 * The rows differ on purpose: the category has a leader, the empty row is an array instead of an
 * object, and item 11 has a `grade` cell without content and no link.
 */
const report: GradesTable = {
  maxdepth: 2,
  tabledata: [
    {
      leader: { class: 'b1l', rowspan: 4 },
      itemname: { id: 'cat_1_3', celltype: 'th', content: '<img src="?image=i%2Ffolder">Biology' },
    },
    [],
    {
      itemname: { id: 'row_11_3', content: '<span>Essay</span>&lt;img src=x onerror=alert(1)&gt;' },
      percentage: { content: '50 %' },
      grade: {},
      stars: { content: '***' },
      feedback: { content: '&nbsp;' },
    },
    {
      itemname: { id: 'row_12_3', content: `<a href="${quizLink}">Cells &amp; genes</a>` },
      percentage: { content: '85,50 %' },
      grade: { content: '85,50' },
      feedback: { content: '<b>Good</b>\nwork' },
    },
  ],
}

test('the first row without a leader names the columns, the first with a result the one for phones', () => {
  const { columns, rows } = formatGradesTable(report)
  // Row 11 names the columns. `grade` becomes one although that cell has no content, while `stars`
  // does not.
  expect(columns.map(({ id, width, showAlways }) => [id, width, showAlways])).toEqual([
    ['itemname', 2, true],
    ['grade', 1, false],
    ['percentage', 1, true],
    ['feedback', 1, false],
  ])
  // The category and the empty row keep their places, without an id; `row_11_3` gives `11`.
  expect(rows.map(({ id }) => id)).toEqual([undefined, undefined, '11', '12'])
  expect(rows[0].cells).toMatchObject([
    { tag: 'td', rowspan: 4 },
    { tag: 'th', text: 'Biology', icon: { name: 'folder' } },
  ])
  // Row 11 has no content for `grade`, so `percentage` is its first result and stays visible on
  // phones.
  expect(rows[2].cells.map((cell) => [cell.column, cell.class])).toEqual([
    ['itemname', ''],
    ['percentage', ''],
    ['stars', 'hidden-phone'],
    ['feedback', 'hidden-phone'],
  ])
})

test('the forced phone view builds only the cells that a phone shows', () => {
  const { cells } = formatGradesTable(report, true).rows[3]
  expect(cells.map(({ text }) => text)).toEqual(['Cells & genes', '85,50 %'])
})

test('an item has its name in one language', () => {
  const content = '<a><lang lang="en">Midterm</lang><lang lang="de">Zwischentest</lang></a>'
  const reduced = reduceTable({ maxdepth: 1, tabledata: [[], { itemname: { content } }] }, 'de')
  expect(formatGradesTable(reduced).rows[1].cells).toMatchObject([{ text: 'Zwischentest' }])
})

test('a report without a row of columns is an empty table', () => {
  // The slice keeps the category, which has a leader, and the empty row, so nothing is left to
  // name the columns.
  const categoryOnly = { maxdepth: 1, tabledata: report.tabledata?.slice(0, 2) }
  expect(formatGradesTable(categoryOnly)).toEqual({ columns: [], rows: [] })
})

test('a single grade has its name as text and its other values as markup', () => {
  expect(getGradeRow(report, 12)).toEqual({
    itemname: 'Cells & genes',
    icon: { modname: 'quiz' },
    link: quizLink,
    values: { percentage: '85,50 %', grade: '85,50', feedback: '<b>Good</b><br>work' },
  })
  expect(getGradeRow(report, '11')).toMatchObject({ link: undefined, values: { feedback: '' } })
  // 1 occurs only in `cat_1_3`, the id of a category, which must not pass for a grade item.
  expect(getGradeRow(report, 1)).toBeUndefined()
})

test.each([
  ['85.00', 85],
  [' 85,50', 85.5],
  ['-', undefined],
  ['<b>85</b>', undefined],
])('the grade cell "%s" of an activity reads as %s', (content, grade) => {
  // The activity is recognised by the `id=7` in its link, since this row has no id of its own.
  const row = {
    itemname: { content: `<a href="${quizLink}">Quiz</a>` },
    grade: { content },
    range: { content: '0&nbsp;' },
  }
  const table = { maxdepth: 1, tabledata: [row] }
  expect(moduleItemsOf(table, 7).map((item) => [item.gradeformatted, item.rangeformatted])).toEqual(
    [[grade, '0']],
  )
  // 77 merely starts with the same digit, so ids must be compared whole.
  expect(moduleItemsOf(table, 77)).toEqual([])
})
