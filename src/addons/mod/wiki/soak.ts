import type { SoakKind, User } from '@/testing/soak/kind'
import { maybeSync, whileHolding } from '@/testing/soak/visit'
import { reviseText } from '@/testing/soak/writing'
import { qxaModWikiComponent as component } from './constants'
import { idsOf, type SubwikiIds } from './ids'
import { qxaModWikiNewPagesStore, type WaitingPage } from './sync/offline'
import { createPage } from './sync/save-page'
import { toItem } from './sync/sync'

/** For all; by group; by user, where the site has yet to create the subwikis. */
const wikiIds = [1, 2, 3]

async function write(user: User, ids: SubwikiIds, edited?: WaitingPage) {
  const { qx } = user
  const mark = user.mark()
  const title = edited?.title ?? `Page ${user.mark()}`
  const content = reviseText(user, mark, edited?.cachedcontent)
  const warnsAt = { component, id: qx.$qxaModWikiSync.warningsIdOf(toItem(ids)) }
  await user.save({ mark, data: undefined, slot: title, warnsAt }, () =>
    createPage(qx, title, content, ids),
  )
}

const pages: SoakKind = {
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
    if (random.chance(0.7)) await whileHolding(user, sync, item, () => write(user, ids))
    if (random.chance(0.4)) return
    await whileHolding(user, sync, item, async () => {
      const [edited] = random.some(await offline.getSubwikiNewPages(ids), 1)
      if (edited) await write(user, ids, edited)
    })
  },

  find: ({ mark }, { subwikis }) =>
    subwikis.flatMap(({ pages }) => pages).filter(({ content }) => content.includes(mark)),
}

export default [pages]
