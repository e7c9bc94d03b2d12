import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { DBHandle } from '@/core/database'
import type { ComponentId } from '@/core/filepool'
import { getPackageId } from '@/core/filepool/ids'
import { qxFilepoolLinksStore, qxFilepoolPackagesStore } from '@/core/filepool/records'
import type { Site } from '@/core/sites/site'
import { qxCoreCourseModulesStore } from './constants'

/**
 * The components whose modules old versions could download. The stored statuses do not name them: a module
 * belongs to the last one that has files linked to it.
 */
const components = ['qxaModBook', 'qxaModImscp', 'qxaModPage', 'qxaModResource']

/** Moves the modules' download statuses to the file pool, unless that has a newer one. */
export async function migrateSite(_qx: Services, site: Site): Promise<void> {
  const db = site.getDb()
  const move = async (status: { id: ComponentId }) => {
    const componentId = parseInt(String(status.id), 10)
    const component = componentId ? await findComponent(db, componentId) : undefined
    if (!component) return
    const id = getPackageId(component, componentId)
    const converted = { ...status, id, component, componentId }
    await db.modify(qxFilepoolPackagesStore, id, (newer) => newer ?? converted)
  }
  await Promise.all((await db.getAll<{ id: ComponentId }>(qxCoreCourseModulesStore)).map(move))
  await db.removeAll(qxCoreCourseModulesStore).catch(ignore('clear the old download statuses'))
}

async function findComponent(db: DBHandle, moduleId: number): Promise<string | undefined> {
  const links = await Promise.all(
    components.map((component) =>
      db
        .whereEqual(qxFilepoolLinksStore, 'componentAndId', [component, moduleId])
        .catch(ignore('read the links of a module')),
    ),
  )
  return components.findLast((_, index) => links[index]?.length)
}
