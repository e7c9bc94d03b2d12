import { parseInertly } from '@/core/util/inert'
import { replaceNewLines, toPlainText } from '@/core/text/markup'
import { reduceToLanguage } from '@/core/text/multilang'
import { contentsOf, gradeIdOf, rowsOf } from './report'
import type { GradeCell, GradeRow, GradesTable } from './wire'

/** The columns that have a header, in the order in which they are shown. */
export const knownColumns = [
  'itemname',
  'weight',
  'grade',
  'range',
  'percentage',
  'lettergrade',
  'rank',
  'average',
  'feedback',
  'contributiontocoursetotal',
]

export interface Column {
  id: string
  name: string
  /** How many table columns the header spans. */
  width?: number
  /** Whether phones show the column, too. */
  showAlways: boolean
}

/** The site's icons, with the piece of markup by which each is recognised. */
const iconMarks = {
  agg_mean: '/agg_mean',
  agg_sum: '/agg_sum',
  outcomes: '/outcomes',
  folder: 'i/folder',
  manual_item: '/manual_item',
}

export type IconName = keyof typeof iconMarks
export type GradeIcon = { name: IconName } | { modname: string }

export interface Cell extends Omit<GradeCell, 'content' | 'celltype'> {
  tag: 'th' | 'td'
  /** Absent in a leader, the empty cell that indents a row. */
  column?: string
  icon?: GradeIcon
  /** Plain text with line breaks; never to be read as markup. */
  text?: string
}

export interface FormattedTable {
  columns: Column[]
  /** `id` is the grade id, which only the rows of items have. */
  rows: { id?: string; cells: Cell[] }[]
}

/** One grade item in detail. */
export interface SingleGrade {
  /** Plain text. */
  itemname?: string
  icon?: GradeIcon
  /** The address of the item's activity. */
  link?: string
  /** HTML, by column. */
  values: Record<string, string>
}

/** The report with its texts in one language only. */
export function reduceTable(table: GradesTable, language: string): GradesTable {
  const reduceCell = ([column, cell]: [string, GradeCell | undefined]) => {
    const content = cell?.content && reduceToLanguage(cell.content, language)
    return [column, cell && { ...cell, content }]
  }
  const reduceRow = (row: GradeRow | never[]) =>
    Array.isArray(row) ? row : Object.fromEntries(Object.entries(row).map(reduceCell))
  return { ...table, tabledata: table.tabledata?.map(reduceRow) }
}

/** The grades table as the screen shows it; with `forcePhoneView`, only the cells that a phone shows. */
export function formatGradesTable(table: GradesTable, forcePhoneView = false): FormattedTable {
  const columnRow = table.tabledata?.find((row) => !Array.isArray(row) && !('leader' in row))
  if (!columnRow) return { columns: [], rows: [] }
  const returned = Object.keys(columnRow)
  const rows = rowsOf(table)
  const alwaysShown = ['itemname', chooseGradeColumn(rows)]
  const built = returned.filter((column) => !forcePhoneView || alwaysShown.includes(column))
  return {
    columns: knownColumns
      .filter((id) => returned.includes(id))
      .map((id) => ({
        id,
        name: id,
        width: id === 'itemname' ? table.maxdepth : 1,
        showAlways: alwaysShown.includes(id),
      })),
    rows: rows.map((row) => {
      const cells = formatCells(row, built, alwaysShown)
      return { id: cells.length ? gradeIdOf(row) : undefined, cells }
    }),
  }
}

/** The first row that has a grade or a percentage decides which of them a phone shows. */
function chooseGradeColumn(rows: GradeRow[]): string {
  const filled = (row: GradeRow) =>
    ['grade', 'percentage'].filter((column) => row[column]?.content !== undefined)
  return rows.flatMap(filled)[0] ?? 'grade'
}

function formatCells(row: GradeRow, columns: string[], alwaysShown: string[]): Cell[] {
  const cells = columns.flatMap((column): Cell[] => {
    const { content, celltype, id, headers, colspan, class: classes } = row[column] ?? {}
    if (typeof content !== 'string') return []
    const phoneClass = !alwaysShown.includes(column) && 'hidden-phone'
    const tag = celltype === 'th' ? 'th' : 'td'
    const cell = { column, id, headers, colspan, icon: iconOf(content), text: textOf(content) }
    return [{ ...cell, tag, class: [classes, phoneClass].filter(Boolean).join(' ') }]
  })
  const { leader } = row
  return leader ? [{ tag: 'td', class: leader.class, rowspan: leader.rowspan }, ...cells] : cells
}

/** The grade item with that grade id, in detail; undefined when the table has no such row. */
export function getGradeRow(table: GradesTable, gradeId: number | string): SingleGrade | undefined {
  const row = rowsOf(table).find((row) => gradeIdOf(row) === String(gradeId))
  if (!row) return undefined
  const grade: SingleGrade = { values: {} }
  for (const [column, content] of contentsOf(row)) {
    if (column === 'itemname') {
      Object.assign(grade, {
        itemname: textOf(content),
        icon: iconOf(content),
        link: linkOf(content),
      })
    } else {
      grade.values[column] = content === '&nbsp;' ? '' : replaceNewLines(content, '<br>').trim()
    }
  }
  return grade
}

function textOf(content: string): string {
  return toPlainText(content.replace(/<\/span>/gi, '\n')).trim()
}

function iconOf(content: string): GradeIcon | undefined {
  const markup = content.replace('%2F', '/').replace('%2f', '/')
  const names = Object.keys(iconMarks) as IconName[]
  const name = names.find((name) => markup.includes(iconMarks[name]))
  if (name) return { name }
  const modname = markup.match(/\/mod\/([^/]+)\//)?.[1]
  return modname ? { modname } : undefined
}

function linkOf(content: string): string | undefined {
  const address = parseInertly(content).firstElementChild?.getAttribute('href')
  return address?.includes('/mod/') ? address : undefined
}
