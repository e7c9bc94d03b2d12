import { decodeHTML } from '@/core/text/markup'
import { extractUrlParams } from '@/core/util/urls'
import type { GradeItem, GradeRow, GradesTable } from './wire'

/** The report's rows, with an empty record for one without cells. */
export function rowsOf({ tabledata = [] }: GradesTable): GradeRow[] {
  return tabledata.map((row) => (Array.isArray(row) ? {} : row))
}

/** The content of each cell that has one, by column name. */
export function contentsOf(row: GradeRow): [column: string, content: string][] {
  return Object.entries(row).flatMap(([column, cell]) =>
    typeof cell?.content === 'string' ? [[column, cell.content]] : [],
  )
}

/** An item's name cell has an id such as "row_12_3": the grade id, then the user's. */
export function gradeIdOf({ itemname }: GradeRow): string | undefined {
  return itemname?.id?.startsWith('row') ? itemname.id.split('_')[1] : undefined
}

/** The grade items of an activity, for sites that offer nothing but the table. */
export function moduleItemsOf(table: GradesTable, moduleId: number): GradeItem[] {
  return rowsOf(table)
    .filter((row) => linkedModuleId(row) === Number(moduleId))
    .map(toGradeItem)
}

function linkedModuleId({ itemname }: GradeRow): number | undefined {
  const link = itemname?.content?.match(/href="([^"]*\/mod\/[^"|^/]*\/[^"|^.]*\.php[^"]*)"/)
  return link ? Number(extractUrlParams(link[1]).id) : undefined
}

function toGradeItem(row: GradeRow): GradeItem {
  const item: GradeItem = {}
  for (const [column, content] of contentsOf(row).filter(([, content]) => content)) {
    if (column === 'grade') {
      // The site writes numbers in the user's language, perhaps with a decimal comma.
      const grade = parseFloat(content.replace(',', '.'))
      if (!Number.isNaN(grade)) item.gradeformatted = grade
    } else {
      const isFormatted = column === 'percentage' || column === 'range'
      item[isFormatted ? `${column}formatted` : column] = decodeHTML(content).trim()
    }
  }
  return item
}
