import { toRaw } from 'vue'

type Fields = Record<string, unknown>

/** The ids as text, to tell whether two lists have the same records. */
export const listIds = (records: { id: number }[]) => records.map(({ id }) => id).join()

function isRecord(value: unknown): value is Fields {
  return typeof value === 'object' && value !== null
}

/** A deep, non-reactive copy. Class instances are shared, not copied. */
export function copy<T>(value: T): T {
  const raw = toRaw(value)
  if (Array.isArray(raw)) return raw.map(copy) as T
  if (!isRecord(raw)) return raw
  const prototype = Object.getPrototypeOf(raw)
  if (prototype !== Object.prototype && prototype !== null) return raw
  return Object.fromEntries(Object.entries(raw).map(([key, inner]) => [key, copy(inner)])) as T
}

/**
 * A loose comparison: keys that only `b` has are ignored, objects deeper than `maxLevels` count as
 * equal, and numeric strings are compared as numbers.
 */
export function basicLeftCompare(
  a: unknown,
  b: unknown,
  maxLevels = 0,
  level = 0,
  undefinedIsNull = true,
): boolean {
  if (typeof a === 'function' || typeof b === 'function') return true
  if (isRecord(a) && isRecord(b)) {
    if (level >= maxLevels) return true
    return Object.keys(a).every((key) =>
      basicLeftCompare(a[key], b[key], maxLevels, level + 1, undefinedIsNull),
    )
  }
  if (undefinedIsNull && (a ?? null) === null && (b ?? null) === null) return true
  const numbers = [parseFloat(String(a)), parseFloat(String(b))]
  return numbers.some(Number.isNaN) ? a === b : numbers[0] === numbers[1]
}

/** Flattens a record into entries such as `b[c]`: 2, under the names that the caller chooses. */
export function objectToArrayOfObjects(
  record: object,
  keyName: string,
  valueName: string,
  sort = false,
): Fields[] {
  const flatten = (value: object, prefix: string): Fields[] =>
    Object.entries(value).flatMap(([key, inner]) => {
      const name = prefix ? `${prefix}[${key}]` : key
      return isRecord(inner) ? flatten(inner, name) : [{ [keyName]: name, [valueName]: inner }]
    })
  const entries = flatten(record, '')
  const byName = (a: Fields, b: Fields) => (String(a[keyName]) < String(b[keyName]) ? -1 : 1)
  return sort ? entries.sort(byName) : entries
}

/** Compares plain data by its JSON text, so the order of keys counts. */
export function isSameJson(a: unknown, b: unknown): boolean {
  return JSON.stringify(a) === JSON.stringify(b)
}

export function objectToArray<T>(record: Record<string, T>): T[] {
  return Object.values(record)
}

/** Maps each item's `keyName` field to its `valueName` field; `keyPrefix` is cut off by its length. */
export function objectToKeyValueMap(
  items: object,
  keyName: string,
  valueName: string,
  keyPrefix = '',
): Fields {
  return Object.fromEntries(
    Object.values(items).map((item: Fields) => [
      String(item[keyName]).slice(keyPrefix.length),
      item[valueName],
    ]),
  )
}

export function sameAtKeyMissingIsBlank(a: Fields, b: Fields, key: string): boolean {
  const comparable = (value: unknown) => {
    if (value === undefined) return ''
    return typeof value === 'number' || typeof value === 'boolean' ? String(value) : value
  }
  return comparable(a[key]) === comparable(b[key])
}

/** The list without duplicates, in the order of first occurrence; `key` names the field to compare. */
export function uniqueArray<T>(list: T[], key?: keyof T): T[] {
  const seen = new Set<unknown>()
  return list.filter((item) => {
    const identity = key === undefined ? item : item[key]
    return !seen.has(identity) && seen.add(identity)
  })
}

export function mergeArraysWithoutDuplicates<T>(a: T[], b: T[], key?: keyof T): T[] {
  return uniqueArray([...a, ...b], key)
}

export function copyProperties(from: object, to: object) {
  Object.assign(to, copy(from))
}

/** The record with these fields as numbers, since some sites send them as text, and "0" would be truthy. */
export function withNumbers<T extends object>(record: T, ...names: (keyof T)[]): T {
  const sent = names.filter((name) => typeof record[name] === 'string')
  return { ...record, ...Object.fromEntries(sent.map((name) => [name, Number(record[name])])) }
}

/** Empties an array in place. */
export function emptyArray(list: unknown[]) {
  list.length = 0
}

export function emptyObject(record: Fields) {
  for (const key of Object.keys(record)) delete record[key]
}

export function indexOfRegexp(texts: string[] | undefined, pattern: RegExp): number {
  return texts?.findIndex((text) => text.search(pattern) >= 0) ?? -1
}

export function filterByRegexp(texts: string[] | undefined, pattern: RegExp): string[] {
  return texts?.filter((text) => text.search(pattern) >= 0) ?? []
}

/** Whether a flag is off. Sites send flags as booleans, numbers or strings. */
export function isFalseOrZero(value: unknown): boolean {
  return value === false || value === 'false' || parseInt(String(value), 10) === 0
}

export function isTrueOrOne(value: unknown): boolean {
  return value === true || value === 'true' || parseInt(String(value), 10) === 1
}

export function isEmpty(record: object): boolean {
  return !Object.keys(record).length
}
