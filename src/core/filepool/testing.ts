import type { Services } from '@/kernel/services'
import { openPracticeSite, type PracticeSite } from '@/testing/practice-site'
import { signIn } from '@/testing/signed-in'
import type { ContentFile, FileEvent } from './types'

/** A signed-in student with an empty pool and a private practice site. */
export interface Student {
  practice: PracticeSite
  siteId: string
  /** The file of that name as the site lists it. */
  file(name: string): ContentFile & { fileurl: string }
  /** How often the site was asked for the contents of a file. */
  downloadsOf(name: string): Promise<number>
}

export async function signInStudent(qx: Services): Promise<Student> {
  const practice = await openPracticeSite()
  const siteId = (await signIn(qx, 'student', practice)).getId()
  const { files } = await practice.state()
  return {
    practice,
    siteId,
    file: (name) => {
      const found = files.find((file) => file.name === name)
      if (!found) throw new Error(`The site has no "${name}".`)
      const { area, path, timemodified } = found
      const address = `${area}${path}${name}`.split('/').map(encodeURIComponent).join('/')
      const fileurl = `${practice.url}/webservice/pluginfile.php${address}?forcedownload=1`
      return { filename: name, filepath: path, fileurl, timemodified }
    },
    downloadsOf: async (name) => {
      const requests = await practice.requests(encodeURIComponent(name))
      return requests.filter(({ method }) => method === 'GET').length
    },
  }
}

/** Records a file's events from now on. */
export async function follow(qx: Services, siteId: string, url: string): Promise<string[]> {
  const actions: string[] = []
  const describe = (event: FileEvent) =>
    event.action === 'download' && !event.success ? 'failed' : event.action
  qx.$qxEvents.on(await qx.$qxFilepool.getFileEventNameByUrl(siteId, url), (event) =>
    actions.push(describe(event)),
  )
  return actions
}
