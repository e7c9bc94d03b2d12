/*
 * Turns the values sent for a database entry into stored content, one field at a time, and checks
 * them. Saving runs in three passes: convert, look for faults, write. The order matters, because
 * the entry and its file areas may be touched only when no field objects. The JSON parser also
 * serves the search criteria.
 */
import type { Field, FieldNotification } from '../../../src/addons/mod/data/wire.ts'
import { draftFiles, saveDraft } from '../../files/drafts.ts'
import type { Call } from '../../functions/define.ts'
import { Refusal } from '../../refusal.ts'
import { openSource } from '../../files/sources.ts'
import type { CourseModule } from '../../state.ts'
import { findDatabase } from './access.ts'
import { contentArea, type Content, type Entry } from './records.ts'

export interface Item {
  fieldid: number
  subfield: string
  value: string
}

/** What was sent for one field, by subfield. */
type Sent = Record<string, unknown>

export function parseJson(text: string): unknown {
  try {
    // JSON.parse throws on an empty text, so that is passed on as ''.
    return text ? JSON.parse(text) : ''
  } catch {
    throw new Refusal('invalidparameter', 'Invalid parameter value detected: not JSON', 400)
  }
}

/**
 * Writes the sent values into an entry, unless a field objects; then it changes nothing and returns
 * the objections. A field for which nothing was sent keeps what it has.
 */
export function saveValues(call: Call, module: CourseModule, entry: Entry, items: Item[]) {
  const changes = findDatabase(call, module).fields.map((field) => {
    const own = items.filter(({ fieldid }) => fieldid === field.id)
    const sent = Object.fromEntries(own.map(({ subfield, value }) => [subfield, parseJson(value)]))
    const before = entry.contents[field.id]
    // A field without sent values goes through the same check with its old content, so a required
    // field that is still empty objects too.
    return { field, sent, next: own.length ? toContent(call, field, sent, before) : before }
  })
  const objections = changes.flatMap(({ field, sent, next }): FieldNotification[] => {
    const notification = findFault(call, field, sent, next)
    return notification ? [{ fieldname: field.name, notification }] : []
  })
  if (objections.length) return objections
  for (const { field, sent, next } of changes) {
    entry.contents[field.id] = next
    // File fields send their draft id as file, others may send one as itemid; without either there
    // are no files to store.
    const draftId = sent.file ?? sent.itemid
    if (draftId === undefined) continue
    saveDraft(call, Number(draftId), contentArea(module, entry.id, field))
  }
  return []
}

function toContent(call: Call, { type }: Field, sent: Sent, before?: Content): Content {
  const text = (subfield = '') => String(sent[subfield] ?? '').trim() || null
  switch (type) {
    case 'checkbox':
    case 'multimenu':
      // One choice or a list of them both work: ['a', 'b'] becomes 'a##b', and no choice becomes
      // null.
      return { content: [sent['']].flat().join('##') || null }
    case 'date': {
      const [year, month, day] = [sent.year, sent.month, sent.day].map(Number)
      // Date.UTC counts months from 0, so 2024, 3, 5 gives 1709596800, midnight UTC on 5 March.
      return { content: String(Date.UTC(year, month - 1, day) / 1000) }
    }
    case 'latlong':
      return { content: text('0'), content1: text('1') }
    case 'file':
    case 'picture': {
      // If only the alternative text was sent, the earlier file name stays.
      const name = 'file' in sent ? draftFiles(call, Number(sent.file))[0]?.name : before?.content
      return { content: name ?? null, content1: text('alttext') }
    }
    case 'url':
      // The lookahead leaves an address alone if it already starts with letters and a colon.
      return { content: text()?.replace(/^(?![a-z]+:)/i, 'http://') ?? null }
    default:
      return { content: text(), content1: text('content1') }
  }
}

function findFault(call: Call, field: Field, sent: Sent, next?: Content): string | undefined {
  const { content, content1 } = next ?? {}
  if (field.type === 'latlong' && (content || content1)) {
    if (!content || !content1) return 'Both latitude and longitude are required.'
    // Text that is not a number becomes NaN, fails both comparisons and is refused as well.
    const isOnEarth = Math.abs(Number(content)) <= 90 && Math.abs(Number(content1)) <= 180
    if (!isOnEarth) return 'These are not the coordinates of a place.'
  }
  const [file] = draftFiles(call, Number(sent.file ?? 0))
  const maxBytes = Number(field.param3)
  // A limit that is missing, zero or not a number means no limit.
  if (file && maxBytes && openSource(file.source).size > maxBytes) return 'The file is too large.'
  return field.required && !content ? 'You must supply a value here.' : undefined
}
