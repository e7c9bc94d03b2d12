/*
 * Turns a request to a site into an answer, together with the fault that `send` still has to apply
 * while transmitting it. The called function is read first because `strike` matches on it as well
 * as on the address. The request is then logged, held or delayed, and finally decided: a fault's
 * status takes the place of the route's answer, and otherwise the route handles or refuses. The
 * log entry is the object that sits in `site.requests`, so its status can be filled in at the end.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { answer, json, type Answer } from './answer.ts'
import { strike, type Fault } from './faults.ts'
import { Refusal } from '../refusal.ts'
import type { SiteRequest } from './request.ts'
import type { Route } from './route.ts'
import { findRoute } from './routes.ts'
import type { PracticeSite } from '../site.ts'

interface Outcome {
  answer: Answer
  /** The faults to apply while sending the response. */
  fault: Fault
}

/** Logs a request, applies the matching faults and routes it. */
export async function handle(site: PracticeSite, request: SiteRequest): Promise<Outcome> {
  const call = readCall(request)
  const fault = strike(site.faults, request.address, call.called)
  // Status 0 marks a request that has no answer yet, such as one that is held.
  const logged = { ...call, ...pick(request), status: 0 }
  site.requests.push(logged)
  // What the intercept returns wins over the struck faults. `strike` returns a fresh object, so
  // the entries in `site.faults` stay unchanged.
  if (site.intercept) Object.assign(fault, await site.intercept(logged))
  if (fault.hold) await site.faultsCleared()
  if (fault.delay) await wait(fault.delay)
  // Decided after the waits, so the handler sees the site as it is then, not as it was on arrival.
  const answer = await decide(site, request, fault)
  logged.status = answer.status
  return { answer, fault }
}

async function decide(site: PracticeSite, request: SiteRequest, fault: Fault): Promise<Answer> {
  const { status, body, page, location, retryAfter, refuse } = fault
  if (status) {
    // The inner call gets no `status`, so it reaches the route and cannot recurse again. Its
    // answer is dropped; what the handler did to the site remains.
    if (fault.late) await decide(site, request, { refuse })
    const headers = {
      ...(location && { Location: location }),
      ...(retryAfter !== undefined && { 'Retry-After': String(retryAfter) }),
    }
    // Compared with undefined because an empty `page` is a valid, blank HTML body.
    const shown =
      page === undefined
        ? json(body ?? { error: `Status ${status}, as asked for` }, status)
        : answer('text/html', page, status)
    return { ...shown, headers: { ...shown.headers, ...headers } }
  }
  const route = findRoute(request.script)
  if (!route) return answer('text/plain', 'There is nothing at this address.', 404)
  if (refuse) return route.refuse(new Refusal(refuse.errorcode, refuse.message ?? ''), site)
  return ask(site, request, route)
}

async function ask(site: PracticeSite, request: SiteRequest, route: Route): Promise<Answer> {
  try {
    // Without `await`, a rejected promise would leave this `try` uncaught.
    return await route.handle(site, request)
  } catch (error) {
    if (error instanceof Refusal) return route.refuse(error, site)
    console.error(`${request.method} ${request.script}`, error)
    return answer('text/plain', `The practice site failed: ${error}`, 500)
  }
}

const pick = ({ method, address, headers }: SiteRequest) => ({
  method,
  address,
  headers: headers as Record<string, string>,
})

/** The function that a request calls, and its parameters. */
function readCall({ script, form, body }: SiteRequest): { called?: string; parameters?: unknown } {
  if (script === '/webservice/rest/server.php') {
    return { called: String(form.wsfunction), parameters: form }
  }
  if (script !== '/lib/ajax/service.php') return {}
  // The JSON is searched as text, so a batch of calls is known by its first function. Without a
  // match, faults can still match by address.
  const called = body.toString().match(/"methodname":"(\w+)"/)?.[1]
  return { called, parameters: body.toString() }
}
