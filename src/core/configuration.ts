/** The build configuration, read from `config.json` at every start. */
export interface Configuration {
  app_id: string
  appname: string
  desktopappname: string
  versioncode: string
  versionname: string
  /** Milliseconds for which a cached response stays fresh. */
  cache_expiration_time: number
  default_lang?: string
  /** Language codes with the languages' own names. */
  languages: Record<string, string>
  wsservice: string
  wsextservice: string
  gcmpn: string
  customurlscheme: string
  /** The only site of this build; people can add any site when it is empty. */
  siteurl: string
  /** Root address of the documentation, with "/" at the end. */
  docsurl: string
  skipssoconfirmation?: string
  forcedefaultlanguage?: string
  privacypolicy: string
  demo_sites?: Record<string, { url: string; username: string; password: string }>
}

export async function loadConfiguration(): Promise<Configuration> {
  const answer = await fetch('config.json', { cache: 'no-cache' })
  if (!answer.ok) throw new Error(`config.json cannot be read (${answer.status}).`)
  return answer.json()
}

/** Boolean options are strings in the configuration. */
export function isSwitchedOn(value: string | undefined): boolean {
  return !!value && value !== 'false'
}

declare module '@/kernel/services' {
  interface Services {
    qxCoreConfigConstants: Configuration
  }
}
