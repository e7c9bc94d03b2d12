/*
 * Seeds two links, one to another site and one back into the practice site.
 */
import type { SiteState } from '../../state.ts'
import { addModule } from '../seed.ts'

export function seedUrls(state: SiteState, siteUrl: string) {
  addModule(state, {
    id: 123,
    section: 12,
    instance: 1,
    modname: 'url',
    name: 'A gene, letter by letter',
    intro: '<p>The instructions for insulin, as a cell reads them.</p>',
    externalurl: 'https://genes.example/browser?gene=INS&view=letters',
  })
  // Built from `siteUrl` so that it follows the server's address. Without an `instance` it gets
  // 5228.
  addModule(state, {
    id: 228,
    section: 13,
    modname: 'url',
    name: 'Look up the parts of a cell',
    externalurl: `${siteUrl}/mod/book/view.php?id=111`,
    completion: 'automatic',
    completesOnView: true,
  })
}
