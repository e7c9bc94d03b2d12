/*
 * Finds glossaries and entries for a caller and shapes them for the web service. visibleEntries is
 * the one place that decides who sees a pending entry, so code that hands out entries should go
 * through it.
 */
import { areaOf } from '../../areas.ts'
import { describeFile, filesIn, pictureOf } from '../../files/files.ts'
import type { Call } from '../../functions/define.ts'
import { findCourse, findAuthor, fullName, isTeacher } from '../../records.ts'
import { need } from '../../refusal.ts'
import type { CourseModule } from '../../state.ts'
import { describeInstance } from '../modules.ts'
import type { Glossary, GlossaryEntry } from './content.ts'

export function findGlossary({ state }: Call, { instance }: CourseModule): Glossary {
  const glossary = state.glossaries.find(({ id }) => id === instance)
  return need(glossary, `glossary ${instance}`)
}

/**
 * Teachers of the module's course see everything; others see approved entries and their own. It
 * returns the stored records, not copies, which lets openEntry test by identity whether an entry
 * is among them.
 */
export function visibleEntries({ state, user }: Call, module: CourseModule): GlossaryEntry[] {
  const seesAll = isTeacher(findCourse(state, module.course), user.id)
  return state.glossaryEntries
    .filter(({ glossaryid }) => glossaryid === module.instance)
    .filter(({ approved, userid }) => approved || seesAll || userid === user.id)
}

/**
 * addEntry saves to this area and describeEntry reads from it.
 */
export function attachmentArea(module: CourseModule, entryId: number): string {
  return areaOf('module', module.id, `mod_glossary/attachment/${entryId}`)
}

/**
 * The switches go out as 0 or 1. Categories are left out, as they have a call of their own.
 */
export function describeGlossary(call: Call, module: CourseModule) {
  const glossary = findGlossary(call, module)
  return {
    ...describeInstance(call, module),
    browsemodes: glossary.browsemodes,
    displayformat: glossary.displayformat,
    allowduplicatedentries: Number(glossary.allowduplicatedentries),
    usedynalink: Number(glossary.usedynalink),
    canaddentry: Number(glossary.canaddentry),
  }
}

/**
 * The definition is passed on with the entry's picture area, while attachments are listed from
 * theirs. Here attachment stays a boolean, but approved becomes a number.
 */
export function describeEntry(call: Call, module: CourseModule, entry: GlossaryEntry) {
  const { id, glossaryid, userid, concept, definition, timecreated, timemodified } = entry
  const author = findAuthor(call.state, userid)
  const files = filesIn(call.state, attachmentArea(module, id))
  return {
    id,
    glossaryid,
    userid,
    userfullname: fullName(author),
    userpictureurl: pictureOf(call.site, author),
    concept,
    definition: call.text(definition, areaOf('module', module.id, `mod_glossary/entry/${id}`)),
    definitionformat: 1,
    attachment: files.length > 0,
    attachments: files.map((file) => describeFile(call.site, file)),
    approved: Number(entry.approved),
    timecreated,
    timemodified,
  }
}
