/*
 * Builds one user's grade table for one course: a heading, a block of heading, items and total per
 * category, the items outside categories, and the course total last. Items and totals both end in
 * #row, which derives the value columns from a grade and a maximum. The items are gathered once in
 * the constructor, while grades are read from the site's state when the table is made.
 */
import type { GradeCell, GradeRow, GradesTable } from '../../src/core/components/grades/wire.ts'
import { formatGrade, gradeItemsOf, gradeOf, sumOf, type GradeItem } from './gradebook.ts'
import { html, raw, type Markup } from '../html.ts'
import type { PracticeSite } from '../site.ts'
import type { Course } from '../state.ts'

const columns = ['weight', 'grade', 'range', 'percentage', 'feedback', 'contributiontocoursetotal']

/**
 * A grade of 0 gives "0.00 %", while a missing grade or a maximum of 0 gives "-", so nothing is
 * divided by zero.
 */
const percent = (part?: number | null, whole?: number) =>
  typeof part === 'number' && whole ? `${formatGrade((100 * part) / whole)} %` : '-'

/** A user's grades in a course, laid out as the site's own report page has them. */
export class GradeReport {
  readonly #items: GradeItem[]
  /** How many table columns the names and their indentation take. */
  readonly #maxdepth: number

  constructor(
    private readonly site: PracticeSite,
    private readonly course: Course,
    private readonly userid: number,
  ) {
    this.#items = gradeItemsOf(site.state, course)
    this.#maxdepth = this.#items.some(({ categoryid }) => categoryid) ? 3 : 2
  }

  toTable(): GradesTable {
    const { id, fullname } = this.course
    const categories = this.site.state.gradeCategories.filter(({ courseid }) => courseid === id)
    const rows = categories.flatMap((category) => {
      const items = this.#items.filter(({ categoryid }) => categoryid === category.id)
      const inner = items.map((item) => this.#itemRow(item, 2))
      return this.#category(category, 2, [...inner, this.#totalRow(category, items, 2)])
    })
    const loose = this.#items.filter(({ categoryid }) => !categoryid)
    const tabledata = this.#category({ id, name: fullname }, 1, [
      ...rows,
      ...loose.map((item) => this.#itemRow(item, 1)),
      this.#totalRow({ id, name: 'Course' }, this.#items, 1),
    ])
    return { maxdepth: this.#maxdepth, tabledata }
  }

  #category({ id, name }: { id: number; name: string }, level: number, rows: GradeRow[]) {
    const classes = `level${level} ${level % 2 ? 'levelodd' : 'leveleven'}`
    // The leader spans this heading and the rows below it. With a maxdepth of 3, a level 1 heading
    // spans 3 - 1 + 6 = 8 columns: the 2 of an item's name and its 6 values.
    const heading: GradeRow = {
      leader: { class: `${classes} b1t b2b b1l column-leader`, rowspan: rows.length + 1 },
      itemname: {
        class: `${classes} b1b b1t column-itemname`,
        colspan: this.#maxdepth - level + columns.length,
        content: html`
          ${this.#icon('core/1/i/folder')}${raw(name)}
        `.text,
        celltype: 'th',
        id: `cat_${id}_${this.userid}`,
      },
    }
    return [heading, ...rows]
  }

  #itemRow({ id, name, max, module }: GradeItem, level: number): GradeRow {
    const { grade, feedback } = gradeOf(this.site.state, id, this.userid) ?? {}
    const page = module && `${this.site.url}/mod/${module.modname}/view.php?id=${id}`
    const label = page
      ? html`
          <a href="${page}">${this.#icon(`${module.modname}/1/icon`)}${raw(name)}</a>
        `
      : html`
          ${this.#icon('core/1/i/manual_item')}${name}
        `
    return this.#row(id, level, 'item b1b', label, { grade, max, feedback })
  }

  #totalRow({ id, name }: { id: number; name: string }, items: GradeItem[], level: number) {
    const all = items.reduce((sum, { max }) => sum + max, 0)
    // Totals count graded items alone: with maxima of 100 and 50 and just the first graded, the
    // range ends at 100. With no grade at all it ends at 150.
    const sum = sumOf(this.site.state, items, this.userid) ?? { max: all }
    const label = html`
      ${this.#icon('core/1/i/agg_sum')}${raw(name)} total
    `
    // The offset keeps a total's row id apart from that of an item with the same small number.
    return this.#row(10_000 + id, level, `baggt b2b oddd${level}`, label, sum)
  }

  #row(
    itemid: number,
    level: number,
    classes: string,
    label: Markup,
    { grade, max, feedback }: { grade?: number | null; max: number; feedback?: string },
  ): GradeRow {
    const id = `row_${itemid}_${this.userid}`
    // The maximum of what is graded so far, not of the whole course; undefined before the first
    // grade, which turns the shares into "-".
    const courseMax = sumOf(this.site.state, this.#items, this.userid)?.max
    // For 45 out of 60 and a courseMax of 200, the weight is 30.00 %, the percentage 75.00 % and
    // the contribution 22.50 %.
    const contents: Record<string, string> = {
      weight: percent(typeof grade === 'number' ? max : null, courseMax),
      grade: formatGrade(grade),
      range: `0&ndash;${max}`,
      percentage: percent(grade, max),
      feedback: feedback || '&nbsp;',
      contributiontocoursetotal: percent(grade, courseMax),
    }
    const classOf = (column: string) => `level${level + 1} ${classes} column-${column}`
    const cell = (column: string): [string, GradeCell] => [
      column,
      { class: classOf(column), content: contents[column], headers: `${id} ${column}` },
    ]
    const colspan = this.#maxdepth - level
    return {
      itemname: { class: classOf('itemname'), colspan, content: label.text, celltype: 'th', id },
      ...Object.fromEntries(columns.map(cell)),
    }
  }

  #icon(path: string): Markup {
    return html`
      <img class="icon" alt="" src="${this.site.url}/theme/image.php/kelvra/${path}" />
    `
  }
}
