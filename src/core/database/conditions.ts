type Operator = '=' | '<' | '<=' | '>' | '>='

/** A field or index, an operator and a value, and perhaps the other bound of a range. */
export type Condition = [string, Operator, unknown, Operator?, unknown?]

export type StoredRecord = Record<string, unknown>

/** The key range of a condition; none when its values cannot be keys. */
export function toRange(condition: Condition): IDBKeyRange | undefined {
  const [, operator, value, operator2, value2] = condition
  try {
    if (operator === '=') return IDBKeyRange.only(value)
    const bounds = [
      [operator, value],
      [operator2, value2],
    ]
    const lower = bounds.find(([bound]) => bound === '>' || bound === '>=')
    const upper = bounds.find(([bound]) => bound === '<' || bound === '<=')
    if (lower && upper) {
      return IDBKeyRange.bound(lower[1], upper[1], lower[0] === '>', upper[0] === '<')
    }
    return lower
      ? IDBKeyRange.lowerBound(lower[1], lower[0] === '>')
      : IDBKeyRange.upperBound(upper![1], upper![0] === '<')
  } catch {
    return undefined
  }
}

/** Compares without an index. The first field is compared strictly, further ones loosely. */
export function matches(record: StoredRecord, fields: string[], condition: Condition): boolean {
  const [, operator, value, operator2, value2] = condition
  if (operator === '=') {
    const [first, ...rest] = fields.length > 1 ? (value as unknown[]) : [value]
    // eslint-disable-next-line eqeqeq -- "5" equals 5 here, and an absent value null
    const restEqual = rest.every((item, index) => record[fields[index + 1]] == item)
    return record[fields[0]] === first && restEqual
  }
  const found = record[fields[0]]
  return holds(found, operator, value) && (!operator2 || holds(found, operator2, value2))
}

function holds(found: unknown, operator: Operator, value: unknown): boolean {
  if (found === undefined || found === null) return false
  const order = compare(found, value)
  if (order === 0) return operator.includes('=')
  return operator.startsWith(order < 0 ? '<' : '>')
}

/** IndexedDB key order; values that are no valid keys come first. */
export function compare(a: unknown, b: unknown): number {
  try {
    return indexedDB.cmp(a, b)
  } catch {
    return Number(isKey(a)) - Number(isKey(b))
  }
}

function isKey(value: unknown): boolean {
  try {
    return indexedDB.cmp(value, value) === 0
  } catch {
    return false
  }
}
