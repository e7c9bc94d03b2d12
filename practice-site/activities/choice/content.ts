/*
 * Describes the records of a choice and seeds four that differ in their stage and rules: one open
 * with few places, one with several answers, one closed and one not yet open. Each goes through
 * addChoice, which adds the module and then the record with the same instance id.
 */
import {
  qxaModChoiceResultsAfterAnswer,
  qxaModChoiceResultsAfterClose,
  qxaModChoiceResultsAlways,
  qxaModChoiceResultsNot,
  type ChoiceRecord,
} from '../../../src/addons/mod/choice/wire.ts'
import { day } from '../../content/dates.ts'
import type { CourseModule, SiteState } from '../../state.ts'
import { addModule } from '../seed.ts'

/**
 * The omitted fields are not kept in the choice's own settings.
 */
export type Settings = Omit<ChoiceRecord, 'id' | 'coursemodule' | 'name' | 'intro' | 'introfiles'>

export interface Choice {
  /** The module's `instance`. */
  id: number
  settings: Settings
  /**
   * An answer is a user's id in the option's `userids`; with `allowmultiple` the same id can be in
   * several options.
   */
  options: { id: number; text: string; maxanswers: number; userids: number[] }[]
  /** When an answer was last given or removed. */
  timeanswered: number
}

declare module '../../state.ts' {
  interface ActivityRecords {
    choices: Choice[]
  }
}

const usualSettings: Settings = {
  timeopen: 0,
  timeclose: 0,
  allowupdate: true,
  allowmultiple: false,
  limitanswers: false,
  showresults: qxaModChoiceResultsAlways,
  publish: false,
}

type Details = Pick<CourseModule, 'id' | 'section' | 'name' | 'instance'> & Partial<CourseModule>

export function seedChoices(state: SiteState) {
  // Has to be set before the first addChoice, which pushes to it.
  state.choices = []

  /** `chosen` has the users who chose each option. The options of choice 2 are 21, 22 and so on. */
  function addChoice(
    details: Details,
    { places = 0, ...settings }: Partial<Settings> & { places?: number },
    chosen: Record<string, number[]>,
  ) {
    const { instance: id } = addModule(state, { modname: 'choice', ...details })
    // Option ids stay unique up to ten options a choice: an eleventh in choice 1 would get 21, the
    // first id of choice 2. Names that look like whole numbers would be moved to the front by
    // Object.entries and shift the ids.
    const options = Object.entries(chosen).map(([text, userids], index) => ({
      id: id * 10 + index + 1,
      text,
      maxanswers: places,
      userids,
    }))
    // Giving `places` switches the limit on, unless the settings passed in say otherwise, as they
    // are spread last.
    state.choices.push({
      id,
      settings: { ...usualSettings, limitanswers: places > 0, ...settings },
      options,
      timeanswered: day(-1),
    })
  }

  // Closes on a full hour, more than four and at most five hours ahead: seeded at 14:20 UTC, it
  // closes at 19:00. Monday's three places are all taken.
  addChoice(
    {
      id: 125,
      section: 12,
      instance: 1,
      name: 'Your day in the laboratory',
      intro: '<p>Three places a day. First come, first served.</p>',
    },
    { places: 3, publish: true, timeclose: (Math.floor(Date.now() / 3_600_000) + 5) * 3600 },
    { Monday: [5, 7, 11], Wednesday: [6, 8], Thursday: [10], Friday: [] },
  )
  // The option texts are HTML, hence the escaped ampersand.
  addChoice(
    {
      id: 126,
      section: 12,
      instance: 2,
      name: 'What shall we revise?',
      intro: '<p>Tick as many as you like. Nobody sees who ticked what.</p>',
      completion: 'automatic',
    },
    { allowmultiple: true, allowupdate: false, showresults: qxaModChoiceResultsAfterAnswer },
    {
      'Cell division': [5, 6, 10],
      'From DNA to protein': [5, 7, 8, 11, 12],
      'Dominant &amp; recessive traits': [6, 12],
    },
  )
  addChoice(
    { id: 127, section: 12, instance: 3, name: 'Name the class axolotl' },
    { timeclose: day(-5), showresults: qxaModChoiceResultsAfterClose },
    { Noodle: [3, 5, 8, 10], Pickle: [6, 7], 'Sir Gills': [11, 12] },
  )
  // Opens only in two weeks, so nobody has chosen yet.
  addChoice(
    { id: 128, section: 12, instance: 4, name: 'Our summer excursion' },
    { timeopen: day(14), showresults: qxaModChoiceResultsNot },
    { 'The botanical garden': [], 'The salt marshes': [] },
  )
}
