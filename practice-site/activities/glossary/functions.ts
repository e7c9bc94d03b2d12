/*
 * Answers the glossary calls and merges in the list functions. Adding an entry runs all its checks
 * before it saves files or touches the state. Reading or viewing an entry goes through openEntry,
 * so both refuse the same entries.
 */
import { now } from '../../content/dates.ts'
import { saveDraft } from '../../files/drafts.ts'
import { define, type Call, type Functions } from '../../functions/define.ts'
import { int, list, optional, record, text, type Values } from '../../parameters.ts'
import { findById, nextId } from '../../records.ts'
import { Refusal } from '../../refusal.ts'
import { complete, defineList, openInstance, reportView } from '../modules.ts'
import {
  attachmentArea,
  describeEntry,
  describeGlossary,
  findGlossary,
  visibleEntries,
} from './describe.ts'
import { listFunctions } from './lists.ts'

const entryShape = {
  glossaryid: int,
  concept: text,
  definition: text,
  definitionformat: int,
  options: optional(list(record({ name: text, value: text })), []),
}

function addEntry(call: Call, { glossaryid, definition, ...sent }: Values<typeof entryShape>) {
  const module = openInstance(call, 'glossary', glossaryid)
  const glossary = findGlossary(call, module)
  const { glossaryEntries: entries } = call.state
  const concept = sent.concept.trim()
  // A missing option reads as empty text, which the steps below treat as nothing chosen.
  const option = (name: string) => sent.options.find((each) => each.name === name)?.value ?? ''
  // Ignores case and outer spaces, so " Nucleus " clashes with "nucleus". It searches all entries
  // of this glossary, including pending ones that the caller cannot see.
  const isUsed = entries.some(
    (other) =>
      other.glossaryid === glossaryid && other.concept.toLowerCase() === concept.toLowerCase(),
  )
  if (!glossary.canaddentry) throw new Refusal('nopermissions', 'You may not add entries here.')
  if (!concept || !definition.trim()) {
    throw new Refusal('emptyentry', 'An entry needs a concept and a definition.')
  }
  if (isUsed && !glossary.allowduplicatedentries) {
    throw new Refusal('errconceptalreadyexists', 'The glossary has this concept already.')
  }

  const id = nextId(entries)
  const draftId = option('attachmentsid')
  if (draftId) saveDraft(call, int.read(draftId, 'attachmentsid'), attachmentArea(module, id))
  // "2,3" becomes [2, 3]. Empty text becomes [0], which matches nothing unless a category has the
  // id 0. Filtering the glossary's own list below drops unknown ids and repeats, and keeps the
  // glossary's order.
  const chosen = option('categories').split(',').map(Number)
  entries.push({
    id,
    glossaryid,
    userid: call.user.id,
    concept,
    definition,
    aliases: option('aliases').split('\n').filter(Boolean),
    categories: glossary.categories.map((each) => each.id).filter((each) => chosen.includes(each)),
    approved: true,
    timecreated: now(),
    timemodified: now(),
  })
  complete(module, call.user.id)
  return { entryid: id, warnings: [] }
}

/** Refuses an entry that does not exist or that the caller may not see. */
function openEntry(call: Call, id: number) {
  // The entry comes first because only it tells which glossary, and so which module, has to be
  // opened for the access check.
  const entry = findById(call.state.glossaryEntries, id, 'entry')
  const module = openInstance(call, 'glossary', entry.glossaryid)
  if (!visibleEntries(call, module).includes(entry)) {
    throw new Refusal('invalidentry', 'This entry has not been approved yet.')
  }
  return describeEntry(call, module, entry)
}

export const glossaryFunctions: Functions = {
  ...listFunctions,

  mod_glossary_get_glossaries_by_courses: defineList('glossary', 'glossaries', describeGlossary),

  mod_glossary_get_categories: define(
    { id: int, from: int, limit: int },
    (call, { id, from, limit }) => {
      const { categories } = findGlossary(call, openInstance(call, 'glossary', id))
      // The count covers all categories, not just the returned slice, so a client can tell whether
      // more remain. A start beyond the end gives an empty list.
      return { count: categories.length, categories: categories.slice(from, from + limit) }
    },
  ),

  mod_glossary_get_entry_by_id: define({ id: int }, (call, { id }) => ({
    entry: openEntry(call, id),
    warnings: [],
  })),

  mod_glossary_add_entry: define(entryShape, addEntry),

  mod_glossary_view_glossary: define({ id: int, mode: text }, (call, { id }) => {
    reportView(call, openInstance(call, 'glossary', id))
    return { status: true, warnings: [] }
  }),

  mod_glossary_view_entry: define({ id: int }, (call, { id }) => {
    // Called for its refusals only; the description is discarded.
    openEntry(call, id)
    return { status: true, warnings: [] }
  }),
}
