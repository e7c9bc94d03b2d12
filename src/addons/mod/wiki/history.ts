import type { Target } from '@/kernel/navigation/states'
import { pageState, type EditParams, type PageParams } from './constants'

export function wikiIdOf({ wikiid, module }: EditParams): number | undefined {
  return wikiid || module?.instance
}

function pageParamsOf(screen: Target): Partial<PageParams> | undefined {
  return screen.state === pageState ? screen.params : undefined
}

/** How many screens of one wiki lie directly behind; `behind` has the nearest first. */
export function countWikiScreens(behind: Target[], wikiId: number): number {
  const other = behind.findIndex((screen) => wikiIdOf(pageParamsOf(screen) ?? {}) !== wikiId)
  return other < 0 ? behind.length : other
}
