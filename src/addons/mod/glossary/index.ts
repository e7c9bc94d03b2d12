/*
 * Registers the glossary activity: its services, the store for waiting entries, its screens and
 * the link to an entry. The service names must match those declared in `Services`.
 */
import { defineActivity } from '@/core/components/course/activity/define'
import { Glossary } from './glossary'
import { entryLink } from './links'
import { entriesSchema, GlossaryOffline } from './sync/offline'
import { GlossaryPrefetch } from './prefetch'
import { GlossarySync } from './sync/sync'

/** Concepts and their definitions: browsed, searched, and added online or offline. */
export const glossary = defineActivity({
  type: 'glossary',
  services: {
    $qxaModGlossary: Glossary,
    $qxaModGlossaryOffline: GlossaryOffline,
    $qxaModGlossaryPrefetchHandler: GlossaryPrefetch,
    $qxaModGlossarySync: GlossarySync,
  },
  stores: [entriesSchema],
  screens: {
    // Imported inside a function, so that a screen's code is loaded on demand.
    index: () => import('./screens/index.vue'),
    entry: () => import('./screens/entry.vue'),
    edit: () => import('./screens/edit.vue'),
  },
  links: { entry: entryLink },
})
