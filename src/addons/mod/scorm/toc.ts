import { evalPrerequisites } from './prerequisites'
import type { AttemptState, Sco, TocEntry, UserData } from './types'
import type { ScoRecord } from './wire'

const knownStatuses = [
  'notattempted',
  'passed',
  'completed',
  'failed',
  'incomplete',
  'browsed',
  'suspend',
]

function isStatusIncomplete(status?: string): boolean {
  return !status || ['notattempted', 'incomplete', 'browsed'].includes(status)
}

export const isLaunchable = (sco: Sco) => !!(sco.isvisible && sco.prereq && sco.launch)

/** The state of the attempt that has these SCOs. */
export function getAttemptState(scos: Sco[]): AttemptState {
  const statuses = scos.filter((sco) => sco.isvisible && sco.launch).map(({ status }) => status)
  const incomplete = statuses.some(isStatusIncomplete)
  return { incomplete, improvable: incomplete || statuses.includes('failed') }
}

export function isOrganization({ organization, parent, scormtype }: ScoRecord): boolean {
  return !organization && parent === '/' && !scormtype
}

/** The SCOs of one organization, or of all, with what an attempt's data tells about them. */
export function withUserData(all: ScoRecord[], data: UserData, organization = ''): Sco[] {
  const scos = all.filter((sco) => !organization || sco.organization === organization)
  const known = scos.filter(({ id }) => data[id])
  const trackData = new Map(known.map(({ id, identifier }) => [identifier, data[id].userdata]))
  return scos.map((sco) => {
    const values = data[sco.id]?.userdata
    if (!values) return sco
    const { isvisible = 'true', prerequisites, status, exitvar = 'cmi.core.exit' } = values
    return {
      ...sco,
      isvisible: !!isvisible && isvisible !== 'false',
      prereq: evalPrerequisites(String(prerequisites ?? ''), trackData),
      status: String(status || 'notattempted'),
      exitvar: String(exitvar),
      exitvalue: values[exitvar],
    }
  })
}

/** The SCOs depth first. One whose parent does not come before it stands at the top level. */
export function formatTocToArray(scos: Sco[]): TocEntry[] {
  type Node = { sco: Sco; children: Node[] }
  const roots: Node[] = []
  const nodes = new Map<string, Node>()
  for (const sco of scos.filter(({ parent }) => parent !== '/')) {
    const node = { sco, children: [] }
    const siblings = nodes.get(sco.parent)?.children ?? roots
    siblings.push(node)
    nodes.set(sco.identifier, node)
  }
  const flatten = (list: Node[], level: number): TocEntry[] =>
    list.flatMap(({ sco, children }) => [{ ...sco, level }, ...flatten(children, level + 1)])
  return flatten(roots, 0)
}

/** The icon of a SCO's status. `description` is a language key; `incomplete` refers to the whole attempt. */
export function getScoStatusIcon(sco: Sco, incomplete = false) {
  const icon = (image: string, text = image) => ({
    url: `${import.meta.env.BASE_URL}img/scorm/${image}.svg`,
    description: `qxa.mod_scorm.${text}`,
  })
  const { status: given = 'notattempted' } = sco
  if (sco.scormtype !== 'sco') {
    return icon('asset', given === 'notattempted' ? 'asset' : 'assetlaunched')
  }
  const status = knownStatuses.includes(given) ? given : 'notattempted'
  const isSuspended = (incomplete || isStatusIncomplete(status)) && sco.exitvalue === 'suspend'
  return isSuspended || status === 'suspend' ? icon('suspend', 'suspended') : icon(status)
}

/** A SCO's launch address. `filesUrl` is that of the package's folder and ends with "/". */
export function getScoSrc({ launch, extradata }: ScoRecord, filesUrl: string): string {
  const parameters = extradata?.find(({ element }) => element === 'parameters')?.value
  const query = String(parameters ?? '').replace(/^\?/, '')
  const address = query ? `${launch}${launch.includes('?') ? '&' : '?'}${query}` : launch
  if (/^https?:\/\//i.test(address)) return address
  return /^www\./i.test(address) ? `http://${address}` : filesUrl + address.replace(/^\/+/, '')
}
