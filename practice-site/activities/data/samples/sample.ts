import type { Field } from '../../../../src/addons/mod/data/wire.ts'
import { day } from '../../../content/dates.ts'
import type { CourseModule, FileSource } from '../../../state.ts'
import type { Settings } from '../records.ts'

/** `content` alone, or with `content1` and the file that `content` names. */
export type Value = string | [content: string, content1: string, file?: FileSource]

export interface SampleEntry {
  userid: number
  daysAgo: number
  approved?: boolean
  /** By field name. */
  values: Record<string, Value | undefined>
  comments?: [userid: number, text: string][]
}

export interface Sample {
  module: Pick<CourseModule, 'id' | 'section' | 'name' | 'instance'> & Partial<CourseModule>
  settings: Settings
  requiredentries: number
  fields: (Pick<Field, 'name' | 'type'> & Partial<Field>)[]
  /** The oldest first. */
  entries: SampleEntry[]
}

export const options = (...lines: string[]) => lines.join('\n')

export const picture = (asset: string, alt: string): Value => [asset, alt, { asset }]

/** A date field holds midnight UTC. */
export function dateOf(ahead: number): string {
  const noon = new Date((day(ahead) + 43_200) * 1000)
  return String(Date.UTC(noon.getFullYear(), noon.getMonth(), noon.getDate()) / 1000)
}

/** A form with each field below its label, for adding and for searching. */
export function formOf(names: string[], hasIds = true): string {
  const label = (name: string) =>
    hasIds ? `<label for="[[${name}#id]]"><b>${name}</b></label>` : `<b>${name}</b>`
  const row = (name: string) =>
    `<div style="margin-bottom: 18px"><div style="margin-bottom: 6px">${label(name)}</div>[[${name}]]</div>`
  return names.map(row).join('\n')
}
