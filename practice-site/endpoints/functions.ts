/*
 * Answers web service calls, either one with a token or a batch of anonymous ones. A call with a
 * token passes the login, the open check, the lookup among the functions offered to that login and
 * the user's duties before the function runs. Anonymous calls are looked up in a table of their
 * own. Both kinds get their context from the same helper, which gives access to the site's state
 * and to the display of stored texts.
 */
import { checkDuties, checkIsOpen, findLogin, pluginService, type Login } from '../accounts.ts'
import { json } from '../http/answer.ts'
import { siteFunctions, openFunctions } from '../functions/index.ts'
import { need, Refusal } from '../refusal.ts'
import type { SiteRequest } from '../http/request.ts'
import { describe, type Handler } from '../http/route.ts'
import type { PracticeSite } from '../site.ts'
import { showText, type TextSettings } from '../texts.ts'
import {
  deprecatedFunctions,
  filterSetting,
  qxCoreWSPrefix,
  rewriteUrlsSetting,
} from '../../src/core/sites/wire.ts'

/** `/webservice/rest/server.php`: web service calls with a token. */
export const rest: Handler = async (site, { form, query }) => {
  if (query.kelvrawsrestformat !== 'json') {
    throw new Refusal('invalidformat', 'This site answers in JSON: kelvrawsrestformat=json')
  }
  // Splits off the control fields, so that `parameters` holds just what is meant for the function
  // itself.
  const {
    wstoken,
    wsfunction,
    [filterSetting]: filter,
    [rewriteUrlsSetting]: rewriteUrls,
    ...parameters
  } = form
  const login = findLogin(site, String(wstoken))
  checkIsOpen(site)
  const functions = offeredFunctions(site, login)
  const called = need(functions.get(String(wsfunction)), `${wsfunction} in external_functions`)
  // A function marked `beforeDuties` stays callable while the user still has something to
  // complete.
  if (!called.beforeDuties) checkDuties(login.user)
  if (site.state.settings.refusesEmoji) checkCharacters(parameters)
  // Both settings are on unless the form says exactly `false`, so a missing field counts as on.
  const settings = { filter: filter !== 'false', rewriteUrls: rewriteUrls !== 'false' }
  const call = { ...makeCall(site, settings), ...login, offered: [...functions.keys()] }
  const answer = called.answer(call, parameters)
  if (!site.state.settings.isOdd) return json(answer)
  // On demand, because it loads the TypeScript compiler.
  const { answerOddly } = await import('../odd/answers.ts')
  return json(answerOddly(String(wsfunction), answer))
}

/** `/lib/ajax/service.php`: anonymous calls, with a JSON body. */
export const ajax: Handler = (site, { body }) => {
  const calls = JSON.parse(body.toString()) as { methodname: string; args: object }[]
  return json(
    calls.map(({ methodname, args }) => {
      // Caught per call, so one refusal leaves the other answers intact and in the order of the
      // request. Any other error fails the whole batch.
      try {
        const called = need(openFunctions[methodname], methodname)
        return { error: false, data: called.answer(makeCall(site), args) }
      } catch (error) {
        if (!(error instanceof Refusal)) throw error
        return { error: true, exception: describe(error) }
      }
    }),
  )
}

function makeCall(site: PracticeSite, settings?: TextSettings) {
  return {
    site,
    state: site.state,
    text: (stored?: string, area?: string) => showText(site, stored, area, settings),
  }
}

/**
 * The functions that a login may call, by their offered names: the plug-in's carry its prefix, and
 * a disabled function falls back to its deprecated name.
 */
function offeredFunctions({ state }: PracticeSite, { service }: Login) {
  const { functionsOff, mobilePlugin } = state.settings
  const ofPlugin = service === pluginService ? (mobilePlugin?.functions ?? []) : []
  const offered = new Map<string, (typeof siteFunctions)[string]>()
  for (const [name, called] of Object.entries(siteFunctions)) {
    // Tested before `functionsOff`, so the plug-in's version is offered even when the plain
    // function is off, and then under the prefixed name alone.
    if (ofPlugin.includes(name)) offered.set(qxCoreWSPrefix + name, called)
    else if (!functionsOff.includes(name)) offered.set(name, called)
  }
  for (const [old, name] of Object.entries(deprecatedFunctions)) {
    // The old name steps in when the new one is off, unless the old one is switched off as well.
    const isOff = functionsOff.includes(name) && !functionsOff.includes(old)
    if (isOff && siteFunctions[name]) offered.set(old, siteFunctions[name])
  }
  return offered
}

function checkCharacters(parameters: SiteRequest['form']) {
  // Looks for code points from U+10000 up: the emoji U+1F600 is refused, while é (U+00E9) passes.
  // Testing the JSON text covers nested values and keys too.
  if (/[\u{10000}-\u{10FFFF}]/u.test(JSON.stringify(parameters))) {
    throw new Refusal('dmlwriteexception', 'Error writing to database')
  }
}
