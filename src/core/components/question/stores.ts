/*
 * Describes the two stores for attempts: one record per question for its state, one per name for
 * an answer.
 */
import type { StoreSchema } from '@/core/database'
import type { AnswerValue } from './answers'

export const qxQuestionStore = 'questions'
export const qxQuestionAnswersStore = 'question_answers'

/**
 * `componentId` and `userid` are in no primary key, so an attempt id must be unique within its
 * component.
 */
interface AttemptRecord {
  component: string
  componentId: number
  attemptid: number
  userid: number
}

/** The state that a behaviour has worked out on the device. */
export interface StoredQuestion extends AttemptRecord {
  number?: number
  slot: number
  state: string
}

export interface StoredAnswer extends AttemptRecord {
  /** -1 when the name has no question prefix. */
  questionslot: number
  /** With its prefix. */
  name: string
  value: AnswerValue
  /** Seconds. */
  timemodified: number
}

/**
 * Shared by both stores, so that a whole attempt can be read from either through
 * `componentAndAttempt`.
 */
const attemptIndexes = [
  { name: 'userid' },
  { name: 'component' },
  { name: 'componentId' },
  { name: 'attemptid' },
  { name: 'componentAndAttempt', keyPath: ['component', 'attemptid'] },
  { name: 'componentAndComponentId', keyPath: ['component', 'componentId'] },
]

/**
 * Key paths and compound indexes are matched by position; a new order here needs the same order in
 * the keys that `Questions` builds.
 */
export const questionStores: StoreSchema[] = [
  {
    name: qxQuestionStore,
    keyPath: ['component', 'attemptid', 'slot'],
    indexes: [...attemptIndexes, { name: 'slot' }, { name: 'state' }],
  },
  {
    name: qxQuestionAnswersStore,
    keyPath: ['component', 'attemptid', 'name'],
    indexes: [
      ...attemptIndexes,
      { name: 'name' },
      { name: 'questionslot' },
      {
        name: 'componentAndAttemptAndQuestion',
        keyPath: ['component', 'attemptid', 'questionslot'],
      },
    ],
  },
]
