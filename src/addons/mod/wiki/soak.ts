/*
 * Plays users who write wiki pages at random while the same titles are used elsewhere, and tracks
 * each text by a mark. `act` creates pages and reworks waiting ones through `write`, `elsewhere`
 * calls the site directly, `finish` gives up pages whose titles are taken, and `find` looks for a
 * text on the site. The recorded `Page` data and the slot key tie these steps together.
 */
import type { Services } from '@/kernel/services'
import type { SoakKind, User } from '@/testing/soak/kind'
import { maybeSync, whileHolding } from '@/testing/soak/visit'
import { reviseText } from '@/testing/soak/writing'
import { promiseWorks } from '@/core/util/promises'
import { qxaModWikiComponent as component } from './constants'
import { stripUnicode } from '@/core/text/characters'
import { idsOf, isSameSubwiki, toIds, type SubwikiIds } from './ids'
import { qxaModWikiNewPagesStore, type WaitingPage } from './sync/offline'
import { createPage } from './sync/save-page'
import { isSamePage, toItem } from './sync/sync'

/** A wiki for everybody, one by group, and one by user, whose subwikis do not exist yet. */
const wikiIds = [1, 2, 3]

interface Page {
  title: string
  ids: SubwikiIds
  content?: string
}

/** Where the warnings of a wiki are stored. */
const warnsAtOf = (qx: Services, ids: SubwikiIds) => ({
  component,
  id: qx.$qxaModWikiSync.warningsIdOf(toItem(ids)),
})

/**
 * `finish` rebuilds this key from a stored page to discard what `write` recorded, so it may only
 * use values that both of them have.
 */
const slotOf = ({ qx, userid }: Pick<User, 'qx' | 'userid'>, ids: SubwikiIds, title: string) =>
  `${userid} ${warnsAtOf(qx, ids).id} ${ids.groupid} ${ids.userid} ${title}`

/**
 * An edit keeps the title of the waiting page, and with it the slot, and starts from the text
 * stored on the device.
 */
async function write(user: User<Page>, ids: SubwikiIds, edited?: WaitingPage) {
  const { qx } = user
  const mark = user.mark()
  const title = edited?.title ?? user.words()
  const content = reviseText(user, mark, edited?.cachedcontent)
  const place = { slot: slotOf(user, ids, title), warnsAt: warnsAtOf(qx, ids) }
  await user.save({ mark, data: { title, ids, content }, ...place }, () =>
    createPage(qx, title, content, ids),
  )
}

const pages: SoakKind<Page> = {
  name: 'wiki',
  writes: ['mod_wiki_new_page', 'mod_wiki_edit_page'],
  stores: [qxaModWikiNewPagesStore],

  prepare: ({ qx }) => Promise.all(wikiIds.map((id) => qx.$qxaModWiki.getSubwikis(id))),

  async act(user) {
    const { qx, random } = user
    const { $qxaModWikiSync: sync, $qxaModWikiOffline: offline } = qx
    const subwikis = await qx.$qxaModWiki.getSubwikis(random.pick(wikiIds))
    const editable = subwikis.filter(({ canedit }) => canedit).slice(0, 2)
    const ids = idsOf(random.pick(editable))
    const item = toItem(ids)
    await maybeSync(user, sync, item)
    // The two chances are independent: 70% of turns try a new page and 60% go on to a waiting one,
    // so about 42% try both.
    if (random.chance(0.7)) await whileHolding(user, sync, item, () => write(user, ids))
    if (random.chance(0.4)) return
    await whileHolding(user, sync, item, async () => {
      // Read within the hold, since a list from before it could name a page that has been sent by
      // now. With nothing waiting, `edited` is undefined and the turn ends.
      const [edited] = random.some(await offline.getSubwikiNewPages(ids), 1)
      if (edited) await write(user, ids, edited)
    })
  },

  /** Somebody takes the title of a page that may still wait, or changes the page. */
  async elsewhere({ random, mark, pieces, signIn, write }, { subwikis }) {
    const [piece] = random.some(
      pieces.filter(({ account }) => account !== 'elsewhere'),
      1,
    )
    if (!piece) return
    const { title, ids } = piece.data
    const { wikiid, groupid, userid } = ids
    // Compares owners instead of subwiki ids, because the text may have been recorded before its
    // subwiki existed. Without a match there is no page either, and the title is created below.
    const subwiki = subwikis.find(
      (each) => each.wikiid === wikiid && each.groupid === groupid && each.userid === userid,
    )
    const page = subwiki?.pages.find((each) => each.title === title)
    // The student and the teacher may both have wanted this title, and only one of them has the page.
    const { data, slot, warnsAt } =
      pieces.findLast((each) => page?.content.includes(each.mark)) ?? piece
    const writer = await signIn(piece.account)
    const word = mark()
    const content = `<p title="${word}">Written elsewhere</p>`
    // Recorded under the slot of the last known text on the page, which may be another user's,
    // because that is the text being replaced.
    await write(writer, { mark: word, data, slot, warnsAt }, () =>
      page
        ? writer.call('mod_wiki_edit_page', { pageid: page.id, content })
        : writer.call('mod_wiki_new_page', { title, content, wikiid, groupid, userid }),
    )
  },

  /** The user gives up the pages whose titles somebody else has used. */
  async finish({ qx, userid, discard }) {
    const { $qxaModWiki: wikis, $qxaModWikiSync: sync, $qxaModWikiOffline: offline } = qx
    for (const page of await offline.pages.list()) {
      const [ids, { title }] = [toIds(page), page]
      if (await promiseWorks(sync.sync(toItem(ids)))) continue
      // The list was read before the loop, and an earlier synchronisation may have dealt with this
      // page. Only one that still waits and whose title is in use is given up; after other
      // failures it stays.
      if (!(await offline.getNewPage(title, ids)) || !(await wikis.isTitleUsed(ids, title)))
        continue
      const remove = () => sync.discard(toItem(ids), offline.pages, page)
      await discard(slotOf({ qx, userid }, ids, title), remove)
    }
  },

  /** Where a page with the same title and words was there already, nobody misses the second. */
  find: ({ mark, data }, { subwikis }) =>
    subwikis.flatMap((subwiki) =>
      subwiki.pages.filter(
        ({ title, content }) =>
          content.includes(mark) ||
          (isSameSubwiki(idsOf(subwiki), data.ids) &&
            stripUnicode(title) === stripUnicode(data.title) &&
            isSamePage(stripUnicode(content), stripUnicode(data.content ?? ''))),
      ),
    ),
}

export default [pages]
