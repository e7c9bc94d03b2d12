import type { TocEntry } from '@/core/ui/navigation/toc'
import type { ModuleContent } from '../../types'

export interface StructureItem extends TocEntry {
  /** The item's page, relative to the module's files; empty for a heading. */
  href: string
}

interface StructureElement extends Partial<StructureItem> {
  subitems?: StructureElement[]
}

/**
 * The table of contents in a module's first entry, flattened. Only two levels count. Throws when the
 * text is not a JSON list.
 */
export function readStructure(contents: ModuleContent[] = []): StructureItem[] {
  if (!contents.length) return []
  const elements: StructureElement[] = JSON.parse(contents[0].content ?? '')
  return elements
    .flatMap((element) => [element, ...(element.subitems ?? [])])
    .map(({ href, title, level }) => ({
      href: href ?? '',
      title: title ?? '',
      level: Number(level) || 0,
    }))
}
