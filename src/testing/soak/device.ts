import type { Piece } from './kind'
import type { Account, Commands, DeviceControls, Line, StartOptions } from './protocol'

/** A window of the application. */
interface AppWindow {
  frame: HTMLIFrameElement
  commands: Commands
  end: PromiseWithResolvers<void>
}

/** The commands that every window carries out. The others are for the window in use. */
const sharedCommands: (keyof Commands)[] = ['renewToken', 'setOnline', 'settle']

/**
 * Milliseconds in which saved work gets onto the device, without an answer from the site. The application waits
 * a little longer for a silent site.
 */
const timeToLog = 2500

/** The page around the application's frames. It keeps all that must outlast a restart. */
export class Device implements DeviceControls {
  readonly pieces: Piece[] = []
  readonly siteIds = new Map<Account, string>()
  /** The calls whose answers have reached the application. */
  readonly answered = new Set<number>()
  /** The calls whose answers came in a step in which the application was then killed. */
  readonly cutShort = new Set<number>()
  readonly errors: string[] = []
  /** The owner of each token. */
  readonly tokens = new Map<string, Account>()
  /**
   * The marks of work that the application may find on the site without knowing it: work from elsewhere, and
   * its own if a kill cut the save off. Each with the accounts to which an answer has shown it since.
   */
  readonly foreign = new Map<string, Set<Account>>()
  isOnline = true
  options: StartOptions = { kinds: [], clockError: 0 }
  /** Milliseconds by which the schedule's clock is ahead. */
  skew = 0
  /** The frame calls it once the application is ready. */
  onStarted: (commands: Commands) => void = () => {}

  readonly #lines: Line[] = []
  readonly #answeredInStep: number[] = []
  #marks = 0
  #calls = 0
  #writesLeft = 0
  #killsInSave = false
  #stepsSinceRefusal = Infinity
  /** The window in use comes first. */
  #windows: AppWindow[] = []

  note(text: string) {
    this.#lines.push({ time: Date.now(), text: `     device: ${text}` })
  }

  nextMark(): string {
    return `w${++this.#marks}x`
  }

  nextCall(): number {
    return ++this.#calls
  }

  onAnswer(call: number) {
    this.answered.add(call)
    this.#answeredInStep.push(call)
  }

  /** Notes which work from elsewhere an answer has shown to an account. */
  onShown(token: string, isShown: (mark: string) => boolean) {
    const account = this.tokens.get(token)
    if (!account) return
    for (const [mark, seenBy] of this.foreign) if (isShown(mark)) seenBy.add(account)
  }

  knownTo(account: Account): string[] {
    return [...this.foreign].filter(([, seenBy]) => seenBy.has(account)).map(([mark]) => mark)
  }

  onRefusal() {
    this.#stepsSinceRefusal = 0
  }

  /**
   * Whether the site has refused something in this step or the last one, as a synchronisation in the
   * background can outlast its step.
   */
  get wasJustRefused(): boolean {
    return this.#stepsSinceRefusal <= 1
  }

  async start(options: StartOptions) {
    this.options = options
    await this.#openWindow()
  }

  async changeWindow() {
    if (this.#windows.length === 1) await this.#openWindow()
    else this.#windows.reverse()
  }

  async #openWindow() {
    const frame = document.createElement('iframe')
    frame.srcdoc = '<script type="module" src="/frame.js"></script>'
    const commands = await new Promise<Commands>((resolve) => {
      this.onStarted = resolve
      document.body.append(frame)
    })
    this.#windows.unshift({ frame, commands, end: Promise.withResolvers() })
  }

  /** Removing the frame ends its scripts, requests, locks and transactions, without any clean-up. */
  kill() {
    for (const call of this.#answeredInStep) this.cutShort.add(call)
    for (const { frame, end } of this.#windows.splice(0)) {
      frame.remove()
      end.resolve()
    }
    this.#writesLeft = 0
    this.#killsInSave = false
  }

  killAtWrite(count: number) {
    this.#writesLeft = count
  }

  /** The frame calls it before every write to its storage. */
  onWrite(what: string) {
    if (!this.#writesLeft || --this.#writesLeft) return
    this.note(`killed before it could ${what}`)
    this.kill()
  }

  killInSave(isWanted: boolean) {
    this.#killsInSave = isWanted
  }

  /** The user saves a piece. A moment later the device must have it, even if the application is killed. */
  onSave(piece: Piece) {
    if (!this.#killsInSave || piece.isDiscard || piece.needsSite) return
    setTimeout(() => {
      if (!this.#killsInSave || piece.outcome !== 'cut') return
      this.note(`killed while it saves ${piece.mark}`)
      piece.outcome = 'saved'
      this.kill()
    }, timeToLog)
  }

  isRunning(): boolean {
    return this.#windows.length > 0
  }

  async command(name: keyof Commands, args: unknown[]): Promise<unknown> {
    const [inUse, ...others] = this.#windows.map(
      ({ commands, end }) =>
        () =>
          new Promise((resolve, reject) => {
            void end.promise.then(resolve)
            Promise.resolve(Reflect.apply(commands[name], commands, args)).then(resolve, reject)
          }),
    )
    const result = await inUse?.()
    if (sharedCommands.includes(name)) for (const run of others) await run()
    return result
  }

  endStep() {
    this.#stepsSinceRefusal++
    this.#answeredInStep.length = 0
    return { lines: this.#lines.splice(0), errors: this.errors.splice(0) }
  }
}

Object.assign(window, { device: new Device() })
