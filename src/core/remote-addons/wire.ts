/*
 * Types the site's answer that lists its add-ons; `plugins` may be absent.
 */
import type { RemoteAddon } from './records'

declare module '@/core/sites/wire' {
  interface Answers {
    tool_mobile_get_plugins_supporting_mobile: { plugins?: RemoteAddon[] }
  }
}
