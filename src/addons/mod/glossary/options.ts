import type { EntryOptions } from './wire'

/** The settings of the entry form, besides its categories. */
export interface Settings {
  aliases: string
  usedynalink: boolean
  casesensitive: boolean
  fullmatch: boolean
}

export function toSettings(options: Partial<EntryOptions> = {}): Settings {
  const usedynalink = !!options.usedynalink
  return {
    aliases: options.aliases ?? '',
    usedynalink,
    casesensitive: usedynalink && !!options.casesensitive,
    fullmatch: usedynalink && !!options.fullmatch,
  }
}

/** The options that are saved with an entry. `autolinking`: whether the glossary offers automatic links. */
export function toOptions(
  { aliases, usedynalink, casesensitive, fullmatch }: Settings,
  categories: string,
  autolinking: boolean,
): EntryOptions {
  if (!autolinking) return { aliases, categories }
  const matching = usedynalink && { casesensitive: +casesensitive, fullmatch: +fullmatch }
  return { aliases, categories, usedynalink: +usedynalink, ...matching }
}
