/*
 * Gathers the lists of kinds that the `soak.ts` files export by default, through a glob that Vite
 * expands, and answers questions about them by name or by the path of the file.
 */
import { componentOf } from '@/core/components/course/activity/names'
import type { SoakKind } from './kind'

const files = import.meta.glob<SoakKind[]>('/src/**/soak.ts', { eager: true, import: 'default' })

export const kinds = Object.values(files).flat()

export function kindOf(name: string): SoakKind {
  const kind = kinds.find((kind) => kind.name === name)
  if (!kind) throw new Error(`There is no kind of work called "${name}".`)
  return kind
}

/** The components of the activities that have none of these kinds of work. */
export function otherActivities(names: string[]): string[] {
  return Object.entries(files).flatMap(([path, kinds]) => {
    // Kinds whose path has no folder under `/mod/` belong to no activity, so they give undefined
    // here and are skipped.
    const type = path.match(/\/mod\/(\w+)\//)?.[1]
    return type && !kinds.some(({ name }) => names.includes(name)) ? [componentOf(type)] : []
  })
}
