import { expect, test } from 'vitest'
import type { StoredFile } from '../../../practice-site/state'
import { contentOf, judge } from './judge'
import type { Found, Piece } from './kind'

interface Case {
  /** The versions of one post, marked "w1x", "w2x" and so on. */
  versions: Partial<Piece>[]
  site?: Record<string, Found[]>
  unanswered?: string[]
  cutShort?: string[]
}

const name = 'w9x.txt'
const withFile = { files: [name] }
const postWith = (content: string) => ({
  w1x: [{ id: 1, files: [{ name, source: { base64: btoa(content) } } as StoredFile] }],
})
const twice = { w1x: [{ id: 1 }, { id: 2 }] }
const both = { w1x: [{ id: 1 }], w2x: [{ id: 2 }] }

const cases: [string, Case, problem?: string][] = [
  ['saved and missing', { versions: [{}] }, 'lost'],
  ['given up after a refusal', { versions: [{ warning: { text: 'Deleted.', cause: 'refusal' } }] }],
  [
    'given up without one',
    { versions: [{ warning: { text: 'Deleted.' } }] },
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
  ['twice', { versions: [{}], site: twice, unanswered: ['w7x'] }, 'doubled'],
  ['twice after a lost answer', { versions: [{}], site: twice, unanswered: ['w1x'] }],
  ['twice after a restart', { versions: [{}], site: twice, cutShort: ['w1x'] }, 'doubled'],
  ['both versions', { versions: [{}, {}], site: both }, 'doubled'],
  [
    'edited after a restart hid that it was sent',
    { versions: [{}, {}], site: both, cutShort: ['w1x'] },
  ],
  [
    'the old version after an edit that was cut when it had arrived',
    { versions: [{}, { outcome: 'cut' }], site: both, cutShort: ['w2x'] },
    'doubled',
  ],
  [
    'the old version after a saved edit',
    { versions: [{}, {}], site: both, cutShort: ['w2x'] },
    'doubled',
  ],
]

test.for(cases)(
  'the judge: %s',
  ([, { versions, site = {}, unanswered = [], cutShort = [] }, problem]) => {
    const usual = { kind: 'post', slot: 'one', outcome: 'saved', files: [] }
    const pieces = versions.map((each, at) => ({ ...usual, mark: `w${at + 1}x`, ...each }) as Piece)
    const { problems } = judge({
      pieces,
      find: ({ mark }) => site[mark] ?? [],
      unanswered,
      cutShort,
    })
    expect(problems.map((text) => text.split(':')[0])).toEqual(problem ? [problem] : [])
  },
)
