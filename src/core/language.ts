import { ref, shallowReactive } from 'vue'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { isSwitchedOn } from './configuration'
import type { HttpAnswer } from './http'
import { changeDateLanguage } from './util/dates'
import { matchLanguage, rightToLeft, toTag } from './util/language-tags'
import { formatFloat } from './util/numbers'

type Texts = Record<string, string>

export type TextParams = Record<string, unknown>

const languageSetting = 'current_language'

/** The language for keys that the current one lacks. */
const fallbackLanguage = 'en'

/** The folder of the application's own language files. */
const ownFolder = 'build/lang'

/** Milliseconds: the timeout for a language file, and the delay before a retry. */
const loadTimeout = 10000
const retryTime = 2000

/** Translations. They are reactive, so screens update when the language changes. */
export class Language {
  readonly #folders = [ownFolder]
  /** The texts of each file, by folder and language; absent while the file is loading. */
  readonly #files = shallowReactive(new Map<string, Texts>())
  readonly #loading = new Map<string, Promise<void>>()
  readonly #customStrings = shallowReactive(new Map<string, Texts>())
  readonly #used = ref(fallbackLanguage)
  #current: string | undefined

  constructor(private readonly qx: Services) {}

  /** The language in use (reactive). */
  get shown(): string {
    return this.#used.value
  }

  /** Picks a language and loads its files. Never rejects. */
  async start(): Promise<void> {
    await this.#use(await this.getCurrentLanguage())
  }

  /** The text of a key, or the key itself while there is none. */
  instant(key: string, params?: TextParams, language?: string): string {
    return this.#find(key, params, language) ?? key
  }

  /** Translates a key once the files have loaded. Rejects with the key when it is unknown. */
  async translate(key: string, params?: TextParams, language?: string): Promise<string> {
    const wanted = language ?? (await this.getCurrentLanguage())
    await Promise.all([this.#load(wanted), this.#load(fallbackLanguage)])
    return this.#find(key, params, wanted) ?? Promise.reject(key)
  }

  /** Rejects with the translation of a key, or with the key when it is unknown. */
  async translateAndReject(key: string, params?: TextParams): Promise<never> {
    return Promise.reject(await this.translate(key, params).catch(() => key))
  }

  /** The translated keys that begin with `prefix`, in the order of the current language's file. */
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

  /** Loads a site's custom strings, one "key|text|language" per line. */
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

  /** Adds a folder of language files, such as a remote add-on's. */
  async registerLanguageFolder(folder: string): Promise<void> {
    if (!this.#folders.includes(folder)) this.#folders.push(folder)
    // #current differs from #used while its files are loading.
    const languages = [this.#used.value, this.#current ?? fallbackLanguage, fallbackLanguage]
    await Promise.all(languages.map((language) => this.#load(language)))
  }

  #find(key: string, params: TextParams | undefined, language = this.#used.value) {
    const custom = this.#customStrings.get(language)?.[key]
    // The key can be any string, including prototype members such as "constructor".
    if (typeof custom === 'string') return custom
    const text = this.#findIn(language, key) ?? this.#findIn(fallbackLanguage, key)
    if (text === undefined) return undefined
    const write = (number: number) =>
      formatFloat(number, this.instant('qx.core.decsep', undefined, language))
    return fill(text, params, write)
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
    const isSuperseded = language !== this.#current
    if (isSuperseded) return
    this.#used.value = language
    document.documentElement.lang = toTag(language)
    document.documentElement.dir = rightToLeft.includes(language) ? 'rtl' : 'ltr'
  }

  async #decide(): Promise<string> {
    const config = this.qx.qxCoreConfigConstants
    const { default_lang = fallbackLanguage, forcedefaultlanguage } = config
    const offered = Object.keys(config.languages)
    const chosen = await this.qx.$qxConfig.get<string>(languageSetting, '')
    if (offered.includes(chosen)) return chosen
    if (isSwitchedOn(forcedefaultlanguage)) return default_lang
    const device = await this.#deviceLanguage(offered).catch(ignore('read the device language'))
    return device ?? default_lang
  }

  async #deviceLanguage(offered: string[]) {
    return matchLanguage(await this.qx.$qxEmulatorGlobalization.getPreferredLanguage(), offered)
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

  /** Retries for as long as there is no response; screens update when the file arrives. */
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
      // Waits for the fallback language, without which every screen would show bare keys.
      if (file.endsWith(`/${fallbackLanguage}`)) await reading
    }
  }
}

/** Fills `{{$a}}`, `{{$a.name}}` and `{{name}}`; `write` formats numbers for the language. */
function fill(text: string, params: TextParams = {}, write: (number: number) => string): string {
  return text.replace(/\{\{\s*([\w$.]+)\s*\}\}/g, (_, path: string) => {
    const value = path
      .split('.')
      .reduce<unknown>((found, key) => (found as TextParams | undefined)?.[key], params)
    return typeof value === 'number' ? write(value) : String(value ?? '')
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
