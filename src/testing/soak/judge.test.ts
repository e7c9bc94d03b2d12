/*
 * Checks the verdicts of `judge` against a table of small histories, in which every piece is a
 * post. A case gives the pieces in order, the site's records by mark, and the calls whose answers
 * were hidden. The runner at the end fills in the defaults, derives each mark from the position,
 * and compares the problems that come back. Pieces share the slot "one" unless they name another,
 * so by default they are versions that can replace each other.
 */
import { expect, test } from 'vitest'
import type { StoredFile } from '../../../practice-site/state'
import { contentOf, judge } from './judge'
import type { Found, Piece } from './kind'

interface Case {
  /** The versions of one post, marked "w1x", "w2x" and so on. */
  versions: Partial<Piece>[]
  /**
   * The site's records by mark. Pieces with the same `words` are looked up once, by the first of
   * them, so the records of the whole group stand under its mark.
   */
  site?: Record<string, Found[]>
  /**
   * Texts of calls. A piece counts as hidden when one of them contains its `sentText` or, without
   * that, its mark.
   */
  hidden?: string[]
  wasBlind?: boolean
  isFinal?: boolean
  isOnceOnly?: boolean
  isNewestValid?: boolean
}

/**
 * The judge compares content only for names of this pattern or those listed in `contents`. With
 * another name, the empty file below would pass as intact.
 */
const name = 'w9x.txt'
const withFile = { files: [name] }
const postWith = (content: string) => ({
  w1x: [{ id: 1, files: [{ name, source: { base64: btoa(content) } } as StoredFile] }],
})
/**
 * Two ids under one mark make two copies, which is more than the one allowed when nothing is
 * excused.
 */
const twice = { w1x: [{ id: 1 }, { id: 2 }] }
/**
 * One record for each version. With w1x hidden, one extra copy is excused, as a later version
 * exists and w1x was found once: 2 is not more than 1 + 1. With w2x hidden nothing is excused,
 * because it is the last version.
 */
const both = { w1x: [{ id: 1 }], w2x: [{ id: 2 }] }
const foreign: Partial<Piece> = { account: 'elsewhere' }
const conflict: Partial<Piece> = { warning: { text: 'Modified.', causes: ['conflict'] } }
const sawFirst = { knows: ['w1x'] }
const alike = { words: 'OK' }
/**
 * The call "OK OK" contains this text twice, so each piece may have two extra copies. Of four
 * records the first piece is dealt one and the last the other three, and 3 is not more than 1 + 2.
 */
const sentAlike = { ...alike, sentText: 'OK' }

const cases: [string, Case, problem?: string][] = [
  ['saved and missing', { versions: [{}] }, 'lost'],
  [
    'given up after a refusal',
    { versions: [{ warning: { text: 'Deleted.', causes: ['refusal'] } }] },
  ],
  [
    'given up without one',
    { versions: [{ warning: { text: 'Deleted.', causes: [] } }] },
    'given up needlessly',
  ],
  ['replaced by an edit', { versions: [{}, {}], site: { w2x: [{ id: 1 }] } }],
  ['only the old version arrived', { versions: [{}, {}], site: { w1x: [{ id: 1 }] } }, 'lost'],
  ['gone after a refused edit', { versions: [{}, { outcome: 'failed' }] }, 'lost'],
  ['gone after an edit that was cut', { versions: [{}, { outcome: 'cut' }] }, 'lost'],
  ['discarded by the user', { versions: [{}, { isDiscard: true }] }],
  ['with its file', { versions: [withFile], site: postWith(contentOf(name)) }],
  ['without its file', { versions: [withFile], site: { w1x: [{ id: 1 }] } }, 'wrong files'],
  ['with an empty file', { versions: [withFile], site: postWith('') }, 'wrong files'],
  ['twice', { versions: [{}], site: twice }, 'doubled'],
  ['twice after a lost answer', { versions: [{}], site: twice, hidden: ['w1x'] }, 'doubled'],
  [
    'twice after a lost answer, where the site can change it',
    { versions: [{}], site: twice, hidden: ['w1x'], isFinal: undefined },
    'doubled',
  ],
  [
    'twice, when the site refused to be searched',
    { versions: [{}], site: twice, hidden: ['w1x'], wasBlind: true },
  ],
  ['both versions', { versions: [{}, {}], site: both }, 'doubled'],
  [
    'edited while nobody knew that it was sent',
    { versions: [{}, {}], site: both, hidden: ['w1x'] },
  ],
  [
    'the old version after an edit that was cut when it had arrived',
    { versions: [{}, { outcome: 'cut' }], site: both, hidden: ['w2x'] },
    'doubled',
  ],
  ['the old version after an edit', { versions: [{}, {}], site: both, hidden: ['w2x'] }, 'doubled'],
  [
    'replaced by an edit that was cut, then given up after a refusal',
    {
      versions: [{}, { outcome: 'cut', warning: { text: 'Deleted.', causes: ['refusal'] } }],
    },
  ],
  [
    'replaced by an edit that was cut, then by somebody who had seen that',
    {
      versions: [{}, { outcome: 'cut' }, { ...foreign, knows: ['w2x'] }],
      site: { w3x: [{ id: 1 }] },
    },
  ],
  [
    'a conflict with an earlier version that arrived without notice',
    { versions: [{}, conflict], site: { w1x: [{ id: 1 }] }, hidden: ['w1x'], isOnceOnly: true },
  ],
  [
    'a conflict with an earlier version that is known to have arrived',
    { versions: [{}, conflict], site: { w1x: [{ id: 1 }] }, isOnceOnly: true },
    'given up needlessly',
  ],
  ['a conflict with nobody', { versions: [conflict] }, 'given up needlessly'],
  ['a conflict with somebody', { versions: [foreign, conflict], site: { w1x: [{ id: 1 }] } }],
  [
    'a conflict with work that was seen before',
    { versions: [foreign, { ...conflict, ...sawFirst }], site: { w1x: [{ id: 1 }] } },
    'given up needlessly',
  ],
  ['over work that was seen', { versions: [foreign, sawFirst], site: { w2x: [{ id: 1 }] } }],
  ['over unseen work', { versions: [foreign, {}], site: { w2x: [{ id: 1 }] } }, 'overwritten'],
  [
    'over unseen work by an answer that counts as the newest, and whose arrival was hidden',
    {
      versions: [foreign, {}],
      site: { w2x: [{ id: 1 }] },
      hidden: ['w2x'],
      isNewestValid: true,
    },
  ],
  ['under unseen work', { versions: [{}, foreign], site: { w2x: [{ id: 1 }] } }, 'lost'],
  [
    'the same words, twice and once',
    { versions: [alike, { ...alike, slot: 'two' }], site: { w1x: [{ id: 1 }] } },
    'lost',
  ],
  ['the same words, twice each', { versions: [alike, { ...alike, slot: 'two' }], site: twice }],
  [
    'the same words twice in one call, sent again to a site that refused to be searched',
    {
      versions: [sentAlike, { ...sentAlike, slot: 'two' }],
      site: { w1x: [...twice.w1x, { id: 3 }, { id: 4 }] },
      hidden: ['OK OK'],
      wasBlind: true,
    },
  ],
]

test.for(cases)('the judge: %s', ([, each, problem]) => {
  const { versions, site = {}, hidden = [], wasBlind = false, ...rules } = each
  const usual = { kind: 'post', slot: 'one', outcome: 'saved', files: [], knows: [] }
  // The closing "x" keeps a mark from being part of another, as "w1" would be of "w10"; hidden
  // calls are searched for marks as substrings. The version is spread last, so it can override any
  // default.
  const pieces = versions.map((each, at) => ({ ...usual, mark: `w${at + 1}x`, ...each }) as Piece)
  const { problems } = judge({
    pieces,
    find: ({ mark }) => site[mark] ?? [],
    hidden,
    // A spread copies a key even when its value is undefined, so `isFinal: undefined` in a case
    // switches this default off, while leaving the key out keeps it.
    rulesOf: () => ({ isFinal: true, ...rules }),
    wasBlind: () => wasBlind,
  })
  // Compares the whole list, so an unexpected second problem fails a case too. The text after the
  // colon holds details such as marks and is ignored.
  expect(problems.map((text) => text.split(':')[0])).toEqual(problem ? [problem] : [])
})
