import { ref, shallowReactive } from 'vue'
import type { Services } from '@/kernel/services'
import { isSwitchedOn } from './configuration'
import type { HttpAnswer } from './http'
import { changeDateLanguage } from './util/dates'

type Texts = Record<string, string>

export type TextParams = Record<string, unknown>

const languageSetting = 'current_language'

/** The language for keys that the current one lacks. */
const fallbackLanguage = 'en'

/** Where the application's own texts lie. */
const ownFolder = 'build/lang'

/** Milliseconds that a file of texts may take, and those until it is asked for again. */
const loadTimeout = 10000
const retryTime = 2000

const rightToLeft = ['ar', 'fa', 'he']

/**
 * The texts of the application in the user's language. What a screen reads here changes on the
 * screen at once when the language does.
 */
export class Language {
  readonly #folders = [ownFolder]
  /** By folder and language; absent while a file is being read. */
  readonly #files = shallowReactive(new Map<string, Texts>())
  readonly #loading = new Map<string, Promise<void>>()
  readonly #customStrings = shallowReactive(new Map<string, Texts>())
  readonly #used = ref(fallbackLanguage)
  #current: string | undefined

  constructor(private readonly qx: Services) {}

  /** The language in which texts are shown; a screen that reads it here follows its changes. */
  get shown(): string {
    return this.#used.value
  }

  /** Decides on a language and reads its texts. Never fails. */
  async start(): Promise<void> {
    await this.#use(await this.getCurrentLanguage())
  }

  /** The text of a key, or the key itself while there is none. */
  instant(key: string, params?: TextParams, language?: string): string {
    return this.#find(key, params, language) ?? key
  }

  /** The text of a key once its files are read; rejects when there is none. */
  async translate(key: string, params?: TextParams, language?: string): Promise<string> {
    const wanted = language ?? (await this.getCurrentLanguage())
    await Promise.all([this.#load(wanted), this.#load(fallbackLanguage)])
    return this.#find(key, params, wanted) ?? Promise.reject(key)
  }

  /** Fails with the text of a key, or with the key itself when it has none. */
  async translateAndReject(key: string, params?: TextParams): Promise<never> {
    return Promise.reject(await this.translate(key, params).catch(() => key))
  }

  /** The keys with a text that begin with `prefix`, in the order of the current language's file. */
  getKeys(prefix: string): string[] {
    const keys = [this.#used.value, fallbackLanguage].flatMap((language) =>
      this.#folders.flatMap((folder) =>
        Object.keys(this.#files.get(`${folder}/${language}`) ?? {}),
      ),
    )
    return [...new Set(keys)].filter((key) => key.startsWith(prefix))
  }

  async getCurrentLanguage(): Promise<string> {
    const decided = this.#current ?? (await this.#decide())
    this.#current ??= decided
    return this.#current
  }

  /** Switches to a language that the user chose, and remembers it. */
  async changeCurrentLanguage(language: string): Promise<void> {
    this.#current = language
    await Promise.all([this.#use(language), this.qx.$qxConfig.set(languageSetting, language)])
  }

  /** Takes a site's own texts, a line each: key, "|", text, "|", language. */
  loadCustomStrings(lines: unknown) {
    this.clearCustomStrings()
    if (typeof lines !== 'string') return
    for (const line of lines.split(/\r\n|\r|\n/)) {
      const [key, text, language] = line.split('|')
      if (language === undefined) continue
      this.#customStrings.set(language, { ...this.#customStrings.get(language), [key]: text })
    }
  }

  clearCustomStrings() {
    this.#customStrings.clear()
  }

  getCustomStrings(language = this.#used.value): Texts | undefined {
    return this.#customStrings.get(language)
  }

  getAllCustomStrings(): Record<string, Texts> {
    return Object.fromEntries(this.#customStrings)
  }

  /** Adds the texts of a folder, such as that of an add-on that a site brings. */
  async registerLanguageFolder(folder: string): Promise<void> {
    if (!this.#folders.includes(folder)) this.#folders.push(folder)
    // The current one differs from that in use while its files are being read.
    const languages = [this.#used.value, this.#current ?? fallbackLanguage, fallbackLanguage]
    await Promise.all(languages.map((language) => this.#load(language)))
  }

  #find(key: string, params: TextParams | undefined, language = this.#used.value) {
    const custom = this.#customStrings.get(language)?.[key]
    // Any text may be asked for as a key, also "constructor".
    if (typeof custom === 'string') return custom
    const text = this.#findIn(language, key) ?? this.#findIn(fallbackLanguage, key)
    return text === undefined ? undefined : fill(text, params)
  }

  #findIn(language: string, key: string): string | undefined {
    for (const folder of this.#folders) {
      const text = this.#files.get(`${folder}/${language}`)?.[key]
      if (typeof text === 'string') return text
    }
    return undefined
  }

  async #use(language: string): Promise<void> {
    await Promise.all([
      this.#load(language),
      this.#load(fallbackLanguage),
      changeDateLanguage(language),
    ])
    const isOvertaken = language !== this.#current
    if (isOvertaken) return
    this.#used.value = language
    document.documentElement.lang = language
    document.documentElement.dir = rightToLeft.includes(language) ? 'rtl' : 'ltr'
  }

  async #decide(): Promise<string> {
    const { default_lang = fallbackLanguage, forcedefaultlanguage } = this.qx.qxCoreConfigConstants
    const chosen = await this.qx.$qxConfig.get<string>(languageSetting, '')
    if (chosen) return chosen
    if (isSwitchedOn(forcedefaultlanguage)) return default_lang
    return this.#askDevice().catch(() => default_lang)
  }

  async #askDevice(): Promise<string> {
    const language = (await this.qx.$qxEmulatorGlobalization.getPreferredLanguage()).toLowerCase()
    const { languages } = this.qx.qxCoreConfigConstants
    return languages && !languages[language] ? language.split('-')[0] : language
  }

  async #load(language: string): Promise<void> {
    await Promise.all(this.#folders.map((folder) => this.#loadFile(`${folder}/${language}`)))
  }

  #loadFile(file: string): Promise<void> {
    const known = this.#loading.get(file)
    if (known) return known
    const loading = this.#read(file)
    this.#loading.set(file, loading)
    return loading
  }

  /** Asks again while a bad connection gives no answer; screens show such texts when they come. */
  async #read(file: string): Promise<void> {
    try {
      const { data } = await this.qx.$qxHttp.get<Texts>(`${file}.json`, { timeout: loadTimeout })
      this.#files.set(file, data)
    } catch (failure) {
      this.#files.set(file, {})
      const hasAnswer = (failure as HttpAnswer | undefined)?.status !== 0
      if (hasAnswer || !file.startsWith(ownFolder)) return
      const pause = new Promise((resolve) => setTimeout(resolve, retryTime))
      const reading = pause.then(() => this.#read(file))
      // No screen can be read without them.
      if (file.endsWith(`/${fallbackLanguage}`)) await reading
    }
  }
}

/** Fills `{{$a}}`, `{{$a.name}}` and `{{name}}`. */
function fill(text: string, params: TextParams = {}): string {
  return text.replace(/\{\{\s*([\w$.]+)\s*\}\}/g, (_, path: string) => {
    const value = path
      .split('.')
      .reduce<unknown>((found, key) => (found as TextParams | undefined)?.[key], params)
    return String(value ?? '')
  })
}

declare module '@/kernel/services' {
  interface Services {
    $qxLang: Language
  }
}

declare module 'vue' {
  interface ComponentCustomProperties {
    /** The text of a language key. */
    $t: (key: string, params?: TextParams) => string
  }
}
