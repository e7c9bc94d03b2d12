import type { Greeting, ShownPage, WrapperMessage } from '@/core/ui/frames/wrapper-messages'
import type { ApiFunction, RuntimeSetup } from '../runtime/runtime'

export interface ScormGreeting extends Greeting {
  setup: RuntimeSetup
}

export type ToWrapper =
  /** `page` numbers the pages of one play. */
  | ({ type: 'open'; page: number; scoId: number } & ShownPage)
  | { type: 'leave' }
  | { type: 'saving'; hasFailed: boolean }

export interface Call {
  name: ApiFunction
  args: [string, string]
}

export type FromWrapper =
  | WrapperMessage
  | ({ type: 'call'; page: number } & Call)
  /** `calls` are the page's last ones, which were not reported one by one. */
  | { type: 'left'; page: number; calls: Call[] }
