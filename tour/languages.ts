import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { readTexts } from '../build-tools/texts.ts'
import { root } from '../scripts/setup.mjs'

/** Gives the translations of an English text: several, if several language keys have this text. */
export type Translate = (text: string) => string[]

/** Lets a walk call things by their English names in any language. */
export async function loadTranslations(language: string): Promise<Translate> {
  const [english, texts] = await Promise.all(
    ['en', language].map((code) => readTexts(join(root, 'lang'), code)),
  )
  return (text) => {
    const keys = Object.keys(english).filter((key) => english[key] === text)
    return keys.length ? [...new Set(keys.map((key) => texts[key] ?? text))] : [text]
  }
}

/** Starts the application in a language, whatever the browser's is. */
export async function forceLanguage(page: Page, language: string): Promise<void> {
  await page.route('**/config.json', async (route) => {
    if (route.request().method() === 'HEAD') return route.continue()
    const response = await route.fetch()
    const forced = { default_lang: language, forcedefaultlanguage: 'true' }
    await route.fulfill({ response, json: { ...(await response.json()), ...forced } })
  })
}
