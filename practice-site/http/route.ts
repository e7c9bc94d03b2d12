/*
 * Defines what a route is: a handler paired with the way its endpoint words a refusal. Handlers
 * may throw a `Refusal` and need not know the format, because `handle` passes it to the `refuse`
 * of the same route.
 */
import { json, type Answer } from './answer.ts'
import type { Refusal } from '../refusal.ts'
import type { SiteRequest } from './request.ts'
import type { PracticeSite } from '../site.ts'

export type Handler = (site: PracticeSite, request: SiteRequest) => Answer | Promise<Answer>

export interface Route {
  handle: Handler
  /** Formats a refusal for this endpoint. */
  refuse(refusal: Refusal, site: PracticeSite): Answer
}

export type Routes = Record<string, Route>

/** Routes that share an error format. */
export function routes(refuse: Route['refuse'], handlers: Record<string, Handler>): Routes {
  // The scripts of one group share a single `refuse` function.
  return Object.fromEntries(
    Object.entries(handlers).map(([script, handle]) => [script, { handle, refuse }]),
  )
}

/**
 * Answers with status 200, so a client has to look into the body to notice the refusal.
 */
export function refuseInError({ errorcode, message }: Refusal): Answer {
  return json({ error: message, errorcode })
}

export function refuseWithStatus({ errorcode, message, status }: Refusal): Answer {
  return json({ error: message, errorcode }, status)
}

/** How web services describe a refusal. */
export function describe({ errorcode, message }: Refusal) {
  return { exception: 'kelvra_exception', errorcode, message }
}
