import { ExpectedError } from '@/kernel/log'
import { stripUnicode } from '@/core/text/characters'
import type { CallParams } from '../types'

/** Thrown when Unicode cleaning would leave nothing of a text. */
export class EmptyTextError extends ExpectedError {}

/**
 * The parameters of a call as sites want them: every value a string, absent ones left out. With
 * `clean` the characters that some sites cannot store, such as emoji, are stripped.
 */
export function toTexts(params: CallParams, clean = false): CallParams {
  return convert(params, clean) as CallParams
}

function convert(value: unknown, clean: boolean): unknown {
  if (typeof value !== 'object' || value === null) return toText(String(value), clean)
  const converted: Record<string, unknown> | unknown[] = Array.isArray(value) ? [] : {}
  for (const [key, inner] of Object.entries(value)) {
    // Array indexes are kept, so an omitted element leaves a hole.
    if (inner !== undefined && inner !== null) {
      ;(converted as Record<string, unknown>)[key] = convert(inner, clean)
    }
  }
  return converted
}

function toText(text: string, clean: boolean): string {
  const cleaned = clean ? stripUnicode(text) : text
  if (cleaned !== text && !cleaned.trim()) throw new EmptyTextError()
  return cleaned
}
