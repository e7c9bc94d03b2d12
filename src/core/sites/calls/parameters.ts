import { ExpectedError } from '@/kernel/log'
import { stripUnicode } from '@/core/text/characters'
import { isBlank } from '@/core/text/markup'
import type { CallParams } from '../types'

/** Thrown for a text that has only characters that the site cannot store, such as emoji. */
export class EmptyTextError extends ExpectedError {}

/**
 * The parameters of a call as sites want them: every value a string, absent ones left out.
 */
export function toTexts(params: CallParams): CallParams {
  return convert(params, String) as CallParams
}

/**
 * Like `toTexts`, but without the characters that some sites cannot store, such as emoji. Throws an
 * `EmptyTextError` if nothing is left of a text, unless it `mayEmpty` them.
 */
export function toCleanTexts(params: CallParams, mayEmpty = false): CallParams {
  const clean = (value: unknown) => {
    const text = String(value)
    const cleaned = stripUnicode(text)
    if (cleaned !== text && !mayEmpty && isBlank(cleaned)) throw new EmptyTextError()
    return cleaned
  }
  return convert(params, clean) as CallParams
}

function convert(value: unknown, toText: (value: unknown) => string): unknown {
  if (typeof value !== 'object' || value === null) return toText(value)
  const converted: Record<string, unknown> | unknown[] = Array.isArray(value) ? [] : {}
  for (const [key, inner] of Object.entries(value)) {
    // Array indexes are kept, so an omitted element leaves a hole.
    if (inner !== undefined && inner !== null) {
      ;(converted as Record<string, unknown>)[key] = convert(inner, toText)
    }
  }
  return converted
}
