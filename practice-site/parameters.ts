/*
 * Turns the raw values of a call into typed ones, or throws a `Refusal` with status 400. Small
 * readers are combined by `list`, `record` and `optional`, and `readAll` applies a whole shape.
 * The name handed down grows with each level, so a message can point to `users[0][email]`.
 */
import { Refusal } from './refusal.ts'

/** Parses and validates one parameter of a function. */
export interface Parameter<T> {
  read(value: unknown, name: string): T
}

export type Shape = Record<string, Parameter<unknown>>

/**
 * Derives the type of the result from the shape, so the two cannot drift apart.
 */
export type Values<S extends Shape> = {
  [Name in keyof S]: S[Name] extends Parameter<infer T> ? T : never
}

export const text: Parameter<string> = {
  read: (value, name) => (typeof value === 'string' ? value : refuse(name, 'a text')),
}

/**
 * Numbers arrive as text: "-12" becomes -12, while "1.5", "" and an actual number are refused.
 */
export const int: Parameter<number> = {
  read: (value, name) =>
    /^-?\d+$/.test(text.read(value, name)) ? Number(value) : refuse(name, 'a whole number'),
}

export const decimal: Parameter<number> = {
  read: (value, name) =>
    /^-?\d+(\.\d+)?$/.test(text.read(value, name)) ? Number(value) : refuse(name, 'a number'),
}

export const flag: Parameter<boolean> = {
  read(value, name) {
    // An empty text counts as false, but a missing value is refused unless wrapped in `optional`.
    if (value === '1' || value === 'true') return true
    return value === '0' || value === 'false' || value === '' ? false : refuse(name, 'a flag')
  },
}

export function list<T>(element: Parameter<T>): Parameter<T[]> {
  return {
    // Accepts arrays and objects with keys alike; the keys serve only for messages and are not in
    // the result.
    read: (value, name) =>
      isNested(value)
        ? Object.entries(value).map(([index, inner]) => element.read(inner, `${name}[${index}]`))
        : refuse(name, 'a list'),
  }
}

export function record<S extends Shape>(shape: S): Parameter<Values<S>> {
  return {
    read: (value, name) => (isNested(value) ? readAll(shape, value, name) : refuse(name, 'nested')),
  }
}

/** A parameter that may be missing; the fallback stands in for it. */
export function optional<T>(parameter: Parameter<T>): Parameter<T | undefined>
export function optional<T>(parameter: Parameter<T>, fallback: T): Parameter<T>
export function optional<T>(parameter: Parameter<T>, fallback?: T): Parameter<T | undefined> {
  return {
    // Only undefined brings the fallback; an empty text still goes to the parameter.
    read: (value, name) => (value === undefined ? fallback : parameter.read(value, name)),
  }
}

/** The parameters of a call. One that the function does not know is refused, as a site does. */
export function readAll<S extends Shape>(shape: S, sent: object, inside = ''): Values<S> {
  const given = sent as Record<string, unknown>
  for (const name of Object.keys(given)) {
    // `hasOwn` keeps inherited names such as `constructor` from counting as known.
    if (!Object.hasOwn(shape, name)) refuse(inside ? `${inside}[${name}]` : name, 'known here')
  }
  // Goes through the shape, not through what was sent, so that a missing parameter is read as
  // undefined and refused if it is required.
  const values = Object.entries(shape).map(([name, parameter]) => [
    name,
    parameter.read(given[name], inside ? `${inside}[${name}]` : name),
  ])
  return Object.fromEntries(values)
}

function isNested(value: unknown): value is object {
  // `typeof null` is "object" too, hence the second test.
  return typeof value === 'object' && value !== null
}

function refuse(name: string, expected: string): never {
  throw new Refusal(
    'invalidparameter',
    `Invalid parameter value detected: "${name}" is not ${expected}`,
    400,
  )
}
