import { json, type Answer } from './answer.ts'
import { Refusal } from '../refusal.ts'
import type { SiteRequest } from './request.ts'
import type { PracticeSite } from '../site.ts'

type Command = (site: PracticeSite, sent: unknown) => unknown

/** The control API for tests and the start page, at `<site>/control/<command>`. */
const commands: Record<string, Command> = {
  reset: (site) => site.reset(),
  fault: ({ faults }, fault) => void faults.push(fault as (typeof faults)[number]),
  'clear-faults': (site) => site.clearFaults(),
  'expire-tokens': (site) => site.expireTokens(),
  requests: ({ requests }) => requests,
  state: ({ state }) => state,
  change: ({ state }, changes) => void merge(state, changes as object),
}

export function control(site: PracticeSite, request: SiteRequest): Answer | undefined {
  const { script, body } = request
  const name = script.match(/^\/control\/([\w-]+)$/)?.[1]
  if (name === undefined) return undefined
  if (!isFromThisMachine(request)) throw new Refusal('accessexception', 'This is not for the web.')
  if (!Object.hasOwn(commands, name)) throw new Refusal('unknown', `No such command: ${name}`, 404)
  return json(commands[name](site, body.length ? JSON.parse(body.toString()) : undefined))
}

/**
 * Guards against CSRF and DNS rebinding: a site can deliver code to the application (remote
 * add-ons), so only local pages may change it.
 */
function isFromThisMachine({ headers: { host = '', origin } }: SiteRequest): boolean {
  return [`http://${host}`, origin ?? 'http://localhost'].every(
    (address) =>
      URL.canParse(address) &&
      /^(127\.0\.0\.1|\[::1\]|(.+\.)?localhost)$/.test(new URL(address).hostname),
  )
}

/**
 * Deep-merges a patch. Array elements are addressed by id, as in `{ users: { 3: { hasAgreed: false
 * } } }`; an array replaces an array, and null deletes.
 */
export function merge(target: object, changes: object) {
  const record = target as Record<string, unknown>
  for (const [name, value] of Object.entries(changes)) {
    const key = Array.isArray(target) ? placeOf(target, name) : name
    const known = Object.hasOwn(record, key) ? record[key] : undefined
    if (value === null) remove(target, key)
    else if (isRecord(value) && typeof known === 'object' && known) merge(known, value)
    else record[key] = value
  }
}

const isRecord = (value: unknown): value is object =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** The index of the element with an id, or the next free index. */
function placeOf(list: { id?: number }[], id: string): string {
  const place = list.findIndex((element) => String(element.id) === id)
  return String(place < 0 ? list.length : place)
}

function remove(target: object, key: string) {
  if (Array.isArray(target)) target.splice(Number(key), 1)
  else delete (target as Record<string, unknown>)[key]
}
