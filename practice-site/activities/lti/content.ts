/*
 * Adds the sample tool and an empty list of launches, which `signLaunch` fills and `externalTool`
 * searches by nonce.
 */
import type { SiteState } from '../../state.ts'
import { addFiles, addModule } from '../seed.ts'

/** A launch that the site has signed. */
export interface ToolLaunch {
  nonce: string
  signature: string
  /** Seconds. */
  time: number
  /**
   * Set when the tool accepts the launch; a second arrival with the same nonce is then refused.
   */
  isUsed: boolean
}

declare module '../../state.ts' {
  interface ActivityRecords {
    toolLaunches: ToolLaunch[]
  }
}

export function seedTools(state: SiteState) {
  const module = addModule(state, {
    id: 138,
    section: 13,
    instance: 1,
    modname: 'lti',
    name: 'Climate simulator',
    intro: '<p>Opens at our partner university.</p>',
  })
  addFiles(state, module, 'icon', { 'simulator.svg': { asset: 'badge-flask.svg' } })
  state.toolLaunches = []
}
