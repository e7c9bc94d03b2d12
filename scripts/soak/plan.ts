import type { Account, KindSummary } from '../../src/testing/soak/protocol.ts'
import type { Settings } from '../../practice-site/state.ts'
import type { Random } from '../../src/testing/soak/random.ts'

const actionWeights = {
  work: 12,
  'work during a synchronisation': 3,
  'somebody else works': 3,
  synchronise: 5,
  'change the connection': 4,
  'change the account': 2,
  'change the window': 1,
  restart: 1,
}

const effectWeights = {
  'connection broken before the site acts': 4,
  'connection broken after the site acts': 6,
  'connection gone during a call': 1,
  'no answer, nor does the site act': 2,
  'no answer, though the site acts': 2,
  '5xx': 3,
  'answer of a gateway': 4,
  'site in maintenance': 1,
  'database down': 5,
  'database overloaded': 5,
  refusal: 2,
  'file refused': 3,
  'tokens expired': 2,
  'account changed during a call': 8,
  'restart before the site acts': 1,
  'restart after the site acts': 3,
  'restart before a write to the storage': 4,
  'silent site, and a restart during the save': 4,
}

export type Effect = keyof typeof effectWeights

/** What goes wrong during a step. */
export interface Trouble {
  effect: Effect
  /** Which requests it can strike: those that carry work, uploads, or all. */
  target: 'write' | 'upload' | 'any'
  /** How many of those requests, or writes to the storage, pass first. */
  after: number
  /** Whether it strikes all further requests of the step too. */
  lasts: boolean
}

export interface Step {
  action: keyof typeof actionWeights
  trouble?: Trouble
  /** For the choices that depend on how the history has gone. */
  seed: number
}

export interface Plan {
  kinds: KindSummary[]
  /** Milliseconds by which the device's clock is ahead of the site's. */
  clockError: number
  /** Whether some requests that carry work arrive late, and thus after the next. */
  isSlow: boolean
  /** What is special about the site. */
  settings: Pick<Settings, 'refusesEmoji' | 'functionsOff' | 'isOdd'>
  steps: Step[]
}

export const accounts: Account[] = ['student', 'teacher']

const [minute, day] = [60_000, 86_400_000]

/** A history has few kinds of work, so that its steps meet on the same items. */
export const maxKinds = 3

/** The seed gives the same history again when it is offered only the kinds that it chose. */
export function makePlan(random: Random, offered: KindSummary[]): Plan {
  const [choice, oddities] = [random.fork(), random.fork()]
  const kinds = offered.length <= maxKinds ? offered : choice.some(offered, choice.int(1, maxKinds))
  const isMissing = () => oddities.chance(0.3)
  return {
    kinds,
    settings: {
      refusesEmoji: oddities.chance(0.3),
      functionsOff: kinds.flatMap(({ optional }) => optional).filter(isMissing),
      isOdd: oddities.chance(0.3),
    },
    isSlow: oddities.chance(0.5),
    clockError: random.pick([0, random.int(-20, 20) * minute, -day, day]),
    steps: Array.from({ length: random.int(20, 32) }, () => makeStep(random)),
  }
}

function makeStep(random: Random): Step {
  const action = random.weighted(actionWeights)
  const seed = random.int(0, 2 ** 31)
  const isTroubled = /^work|^synchronise|account/.test(action) && random.chance(0.7)
  return { action, seed, trouble: isTroubled ? makeTrouble(random, action) : undefined }
}

function makeTrouble(random: Random, action: Step['action']): Trouble {
  const effect = random.weighted(effectWeights)
  // The user cannot leave the account while a form is being saved.
  if (effect === 'account changed during a call' && action !== 'synchronise') {
    return makeTrouble(random, action)
  }
  if (effect === 'silent site, and a restart during the save') {
    if (!action.startsWith('work')) return makeTrouble(random, action)
    // If only writes hang, forms still open, and their saves wait for a synchronisation that hangs.
    return { effect, target: random.weighted({ write: 3, any: 1 }), after: 0, lasts: true }
  }
  if (action === 'change the account') {
    return { effect: 'answer of a gateway', target: 'any', after: random.int(0, 3), lasts: false }
  }
  if (effect === 'file refused') {
    return { effect, target: 'upload', after: 0, lasts: random.chance(0.5) }
  }
  if (effect === 'database down' || effect === 'database overloaded') {
    // Some work makes two requests in a step, other work twenty.
    return { effect, target: 'any', after: random.pick([0, 0, 1, 3, 6, 10]), lasts: true }
  }
  if (effect === 'restart before a write to the storage') {
    return { effect, target: 'any', after: random.int(0, 9), lasts: false }
  }
  // Refusals strike no reads: a site does not refuse one and then allow it a moment later.
  const target = random.weighted({ write: 6, upload: 1, any: effect === 'refusal' ? 0 : 3 })
  const after = target === 'any' ? random.int(0, 3) : random.pick([0, 0, 0, 1])
  return { effect, target, after, lasts: effect !== 'refusal' && random.chance(0.3) }
}
