/* What the soak test's director in Node (scripts/soak) and the page say to each other. */

export type Account = 'student' | 'teacher'

export interface KindSummary {
  name: string
  accounts: Account[]
  writes: string[]
  /** Whether somebody else can change the same items. */
  isShared: boolean
  /** Functions of the site that the work can do without. */
  optional: string[]
}

/** A mark in the URLs of requests from elsewhere, which the injected faults leave alone. */
export const elsewhereMark = 'elsewhere'

/** Ways to break the application on purpose, to show that the test can fail. */
export const sabotages = ['delete-first', 'never-look', 'ignore-claims', 'false-conflicts'] as const

export type Sabotage = (typeof sabotages)[number]

/** A request that the site has acted on. */
export interface HandledCall {
  /** The number that the application's frame put into its URL. */
  id: number
  parameters: string
  /** The site was too slow, so the application got a gateway's answer. */
  isLate: boolean
  /** The site's database was overloaded, so the look-up before the call may have failed. */
  isOverloaded: boolean
}

/** A line of the printed history. */
export interface Line {
  /** Milliseconds. */
  time: number
  text: string
}

/** What became of a piece of work. */
export type Fate = 'arrived' | 'replaced' | 'refused' | 'warned' | 'conflict' | 'cut' | 'lost'

export interface Verdict {
  problems: string[]
  fates: { kind: string; fate: Fate }[]
  /** How much work is on the site twice, or in two versions, which nobody could have prevented. */
  excusedDoubles: number
}

/** What the running application is asked to do. `state` is the practice site's. */
export interface Commands {
  kinds(): KindSummary[]
  /** The changes to the site that a kind of work needs before the history begins. */
  arrange(kind: string, state: unknown, seed: number): object
  addAccount(account: Account, siteUrl: string): Promise<void>
  renewToken(account: Account): Promise<void>
  switchTo(account: Account): Promise<void>
  setOnline(isOnline: boolean): void
  /** Runs one of a kind's functions for the signed-in user. */
  play(kind: string, part: 'prepare' | 'act' | 'finish', seed: number): Promise<void>
  /** Has somebody else change, on the site itself, what a kind of work is about. */
  workElsewhere(kind: string, state: unknown, seed: number): Promise<void>
  /** Runs the periodic tasks, for one account or for all. */
  synchronise(account?: Account): Promise<void>
  /** Moves the schedule's clock on. */
  passDays(days: number): void
  /** Waits for background work, then reads the warnings. */
  settle(): Promise<void>
  /** Describes what the signed-in account still has on the device. */
  leftovers(kinds: string[]): Promise<string[]>
  judge(state: unknown, calls: HandledCall[]): Verdict
}

export interface StartOptions {
  /** The kinds of work in this history. */
  kinds: string[]
  /** Milliseconds by which the device's clock is ahead. */
  clockError: number
  sabotage?: Sabotage
}

/** The page that holds the application's frame, and outlives it. */
export interface DeviceControls {
  start(options: StartOptions): Promise<void>
  /** Goes on in the other window, which is opened if there is only one. */
  changeWindow(): Promise<void>
  kill(): void
  /** Kills the application before the n-th write to its storage from now on; 0 for never. */
  killAtWrite(count: number): void
  /** Kills the application in the middle of the next slow save, by which no work may be lost. */
  killInSave(isWanted: boolean): void
  /** The site has refused a request. */
  onRefusal(): void
  isRunning(): boolean
  /** Has the application run a command. Resolves with nothing when it is killed meanwhile. */
  command(name: keyof Commands, args: unknown[]): Promise<unknown>
  /** Returns the step's lines for the history, and its programming errors. */
  endStep(): { lines: Line[]; errors: string[] }
}
