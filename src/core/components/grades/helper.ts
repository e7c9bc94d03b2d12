/*
 * Offers the formatting functions as a service and adds the one step that needs the app's
 * language, the column headers.
 */
import type { Services } from '@/kernel/services'
import { formatGradesTable, getGradeRow, type FormattedTable } from './format'

/** Turns the site's grade report into what the grade screens show. */
export class GradesHelper {
  readonly formatGradesTable = formatGradesTable
  readonly getGradeRow = getGradeRow

  constructor(private readonly qx: Services) {}

  translateGradesTable({ columns, rows }: FormattedTable): FormattedTable {
    // Names derive from the id, not the previous name, so translating twice does no harm.
    const name = (id: string) => this.qx.$qxLang.instant(`qx.grades.${id}`)
    return { columns: columns.map((column) => ({ ...column, name: name(column.id) })), rows }
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxGradesHelper: GradesHelper
  }
}
