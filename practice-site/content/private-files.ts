/*
 * Builds one user's private files from short tuples, adding the area, date and author they share.
 */
import { areaOf } from '../areas.ts'
import type { StoredFile } from '../state.ts'
import { day } from './dates.ts'

/**
 * Has to stay equal to Maya Lindqvist's id in `makePeople`, because the area depends on it.
 */
const studentId = 3

/** What the student keeps on the site. */
export const makePrivateFiles = (): StoredFile[] =>
  (
    [
      ['/', 'Notes on cells.txt', { text: 'Wall, membrane, nucleus. Ask about the vacuole!\n' }],
      ['/Drawings/', 'Onion.jpg', { asset: 'cells.jpg' }],
      ['/Drawings/', 'Leaf.jpg', { asset: 'leaf.jpg' }],
    ] as const
  ).map(([path, name, source]) => ({
    area: areaOf('user', studentId, 'user/private'),
    path,
    name,
    source,
    timemodified: day(-12),
    author: 'Maya Lindqvist',
  }))
