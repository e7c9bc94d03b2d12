/** A cell of the grade report, as the site lays it out for its own page. */
export interface GradeCell {
  /** HTML. */
  content?: string
  class?: string
  colspan?: number
  /** Only in a "leader", the empty cell that indents the rows of a category. */
  rowspan?: number
  /** "th" or "td". */
  celltype?: string
  id?: string
  headers?: string
}

/** Cells by column name. `leader` is the empty cell that indents the rows of a category. */
export type GradeRow = Record<string, GradeCell | undefined>

export interface GradesTable {
  /** How many table columns the item names and their indentation take. */
  maxdepth?: number
  /** A row without cells arrives as an empty list. */
  tabledata?: (GradeRow | never[])[]
}

export interface GradeItem {
  /** The activity's course module id; its outcomes and further grades share it. */
  cmid?: number | null
  /** A number if the item was made from the grades table. */
  gradeformatted?: string | number
  feedback?: string
  outcomeid?: number | null
  scaleid?: number | null
  gradedategraded?: number | null
  itemnumber?: number | null
  [field: string]: unknown
}

export interface UserGrades {
  gradeitems?: GradeItem[]
}

declare module '@/core/sites/wire' {
  interface Answers {
    gradereport_user_get_grades_table: { tables?: GradesTable[] }
    gradereport_user_get_grade_items: { usergrades?: UserGrades[] }
  }
}
