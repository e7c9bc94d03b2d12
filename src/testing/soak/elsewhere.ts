/*
 * Lets a kind's `elsewhere` function act as another user, with plain `fetch` requests that bypass
 * the application's transport. The function signs in, and the caller it gets posts to the site
 * with that user's token. Saves are wrapped in `write`, which adds the piece to the device's
 * records, where the final judgement finds it.
 */
import { param } from '@/core/util/form'
import type { Answer } from '@/core/sites/wire'
import { toTexts } from '@/core/sites/calls/parameters'
import type { Device } from './device'
import type { Piece, SiteCaller, SiteState, Writer } from './kind'
import { kindOf } from './kinds'
import { elsewhereMark } from './protocol'
import type { Random } from './random'

/** Somebody who works on the site itself, whatever the device's connection and clock are. */
export function makeWriter(
  device: Device,
  kind: string,
  { siteUrl, state }: { siteUrl: string; state: SiteState },
  random: Random,
  isSynchronising: () => boolean,
): Writer {
  // A `FormData` goes out unchanged, since it carries files; other forms are flattened into URL
  // parameters.
  async function post(script: string, form: object) {
    const url = `${siteUrl}${script}?kelvrawsrestformat=json&${elsewhereMark}=1`
    const body = form instanceof FormData ? form : new URLSearchParams(param(form))
    return (await fetch(url, { method: 'POST', body })).json()
  }

  async function signIn(username: string): Promise<SiteCaller> {
    const login = { username, password: 'practice', service: 'kelvra_mobile_app' }
    const { token } = await post('/login/token.php', login)
    const userid = state.users.find((user) => user.username === username)?.id ?? 0
    return {
      userid,
      async call<Name extends string>(wsfunction: Name, parameters: object) {
        const form = { ...toTexts(parameters as never), wsfunction, wstoken: token }
        const answer = await post('/webservice/rest/server.php', form)
        // The site reports a refusal inside an ordinary answer, so it is turned into a rejection
        // here, which `write` catches.
        return answer?.exception ? Promise.reject(answer.message) : (answer as Answer<Name>)
      },
      async upload(contents) {
        const form = new FormData()
        form.set('token', token)
        for (const [name, content] of Object.entries(contents))
          form.append(name, new Blob([content]), name)
        const [uploaded] = await post('/webservice/upload.php', form)
        return uploaded.itemid
      },
    }
  }

  return {
    random,
    signIn,
    pieces: device.pieces.filter((piece) => piece.kind === kind && !piece.isDiscard),
    mark: () => device.nextMark(),
    async write({ userid }, work, save) {
      // Looks for pieces of this kind that are on the site now. This has to happen before `save`,
      // which may replace some of them.
      const isSeen = (piece: Piece) =>
        piece.kind === kind && !piece.isDiscard && kindOf(kind).find(piece, state).length > 0
      const knows = device.pieces.filter(isSeen).map(({ mark }) => mark)
      const by = { kind, userid, account: 'elsewhere', knows } as const
      const { mark, slot } = work
      try {
        await save()
      } catch (refusal) {
        // Refused work leaves only a note: no piece and no mark, so nobody expects it later.
        return device.note(`somebody else may not write ${mark}: ${refusal}`)
      }
      device.note(`somebody else writes ${mark} ${slot ? `in slot ${slot}` : ''}`)
      // Starts empty, as no account has seen the work yet; `device.onShown` adds those that an
      // answer shows it to.
      device.foreign.set(mark, new Set())
      // A synchronisation under way may overwrite this work without having seen it: that is no fault.
      const outcome = isSynchronising() ? 'failed' : 'saved'
      const files = Object.keys(work.contents ?? {})
      // `by` is spread after `work` and wins where both have a field. Of the files only the names
      // are kept.
      device.pieces.push({ ...work, ...by, files, outcome })
    },
  }
}
