import type { Site } from '@/core/sites/site'
import type { EntryInitialiser } from '@/core/ui/entries'
import type { CompletionStatus, ModuleRecord, SectionRecord } from './wire'

export type { CompletionStatus, ModuleBasicInfo, ModuleContent, ModuleUpdates } from './wire'

/** The site's record with what the application adds. It is never reactive. */
export interface CourseModule extends ModuleRecord {
  /** The course's id, when the module was read on its own. */
  course?: number
  /** When `contents` was read, in milliseconds by the device's clock. */
  contentstime?: number
  /** Only when the user's completion is tracked. */
  completionstatus?: CompletionStatus
  /** Fills the module's row. */
  _controller?: RowInitialiser
}

export interface CourseSection extends SectionRecord {
  modules?: CourseModule[]
}

/** By course module id. */
export type CompletionStatuses = Record<number, CompletionStatus>

/** A module in its course and site. Background work gets one and never asks for the current site. */
export interface Place {
  module: CourseModule
  courseId: number
  site: Site
}

/** What a module's row shows. It is reactive: later changes appear at once. */
export interface ModuleRow {
  title: string
  /** The address of an image; empty for none. */
  icon: string
  class?: string
  /** The tap. `tapRow` calls it without an event, and ends the row right afterwards. */
  action?(event?: Event): unknown
  buttons?: RowButton[]
  spinner?: boolean
}

export interface RowButton {
  /** Of `ionicons/icons`. */
  icon: string
  /** A language key. */
  label: string
  hidden?: boolean
  /** The click never reaches the row. */
  action(event?: Event): unknown
}

/** Runs in an effect scope that ends with the row, so its watchers need no clean-up. */
export type RowInitialiser = EntryInitialiser<ModuleRow>
