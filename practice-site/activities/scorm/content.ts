/*
 * Seeds two SCORM modules and declares the records kept about them in the state. A module and its
 * package record are tied by the module's `instance`, while the zip file is stored with the module
 * and packed from a folder. `seedScorms` sets up the list and then lets `seedCadiz` add to it, so
 * that order matters. Attempts start empty and fill up when tracks are inserted.
 */
import type { ScoRecord, ScormRecord } from '../../../src/addons/mod/scorm/wire.ts'
import { day } from '../../content/dates.ts'
import type { SiteState } from '../../state.ts'
import { addFiles, addModule } from '../seed.ts'

/** The values of one attempt, by SCO id and element. */
export type ScormAttempt = Record<number, Record<string, string>>

export interface ScormPackage {
  /** The module's `instance`. */
  id: number
  /**
   * Spread over the default settings when the package is described, so only deviations belong
   * here.
   */
  settings: Partial<ScormRecord>
  scos: ScoRecord[]
  /** By user id, then by the attempt's number. */
  attempts: Record<number, Record<number, ScormAttempt>>
  /** When a track was last stored. */
  timetracked: number
}

/**
 * Merges the list into the shared type, which is how `state.scorms` gets its type.
 */
declare module '../../state.ts' {
  interface ActivityRecords {
    scorms: ScormPackage[]
  }
}

function sco(
  id: number,
  identifier: string,
  title: string,
  details: Partial<ScoRecord>,
): ScoRecord {
  // `details` comes last and can replace any default. The id doubles as the sort order, so ids
  // must rise in the order of the contents.
  const place = { organization: 'safety', parent: 'safety', sortorder: id }
  return { id, identifier, title, launch: '', scormtype: 'sco', ...place, ...details }
}

export function seedScorms(state: SiteState) {
  const module = addModule(state, {
    id: 122,
    section: 12,
    modname: 'scorm',
    name: 'Safe in the laboratory',
    intro: '<p>Everybody has to pass this once.</p>',
    maxgrade: 100,
  })
  addFiles(state, module, 'package', { 'safety.zip': { packed: 'activities/scorm/package' } })
  // The first entry is the organization itself: nothing to launch, no type, and "/" as parent. The
  // others hang below it by identifier, "emergency" one level deeper under "signs". The
  // prerequisites of "check" name identifiers too.
  const scos = [
    sco(1, 'safety', 'Laboratory safety', { organization: '', parent: '/', scormtype: '' }),
    sco(2, 'rules', 'Three rules', { launch: 'rules/index.html' }),
    sco(3, 'signs', 'Warning signs', { launch: 'signs.html' }),
    sco(4, 'emergency', 'In an emergency', {
      launch: 'emergency.html',
      parent: 'signs',
      scormtype: 'asset',
    }),
    sco(5, 'check', 'Final check', {
      launch: 'check.html',
      extradata: [
        { element: 'prerequisites', value: 'rules & signs' },
        { element: 'masteryscore', value: '80' },
      ],
    }),
  ]
  const settings = { maxattempt: 3 }
  // Starts the list anew, so `seedCadiz` has to come after it.
  state.scorms = [{ id: module.instance, settings, scos, attempts: {}, timetracked: day(-30) }]
  seedCadiz(state)
}

/** A package with the habits of older authoring tools. */
function seedCadiz(state: SiteState) {
  const module = addModule(state, {
    id: 229,
    section: 21,
    modname: 'scorm',
    name: 'Cádiz, 1812',
    intro: '<p>Three sources about one day.</p>',
    maxgrade: 100,
  })
  const packed = 'activities/scorm/cadiz'
  addFiles(state, module, 'package', { 'cadiz.zip': { packed, isLegacy: true } })
  const place = { organization: 'cadiz', parent: 'cadiz' }
  // SCO ids go on at 11 because a SCO is looked up by its id across the packages. `place` replaces
  // the "safety" organization that `sco` fills in.
  state.scorms.push({
    id: module.instance,
    settings: {},
    scos: [
      sco(11, 'cadiz', 'Cádiz, 1812', { organization: '', parent: '/', scormtype: '' }),
      sco(12, 'sources', 'Three sources', { launch: 'index.html', ...place }),
    ],
    attempts: {},
    timetracked: day(-30),
  })
}
