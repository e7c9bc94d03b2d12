/*
 * Registers the label activity, which brings nothing but sample content.
 */
import type { Activity } from '../activity.ts'
import { seedLabels } from './content.ts'

export const label: Activity = { type: 'label', seed: seedLabels }
