import { shallowRef, type Component } from 'vue'
import type { Services } from '@/kernel/services'
import { readCustomItems, type CustomMenuItem } from './custom-items'

/** What a screen has put into the panel at the right side. */
export interface RightSidePanel {
  component: Component
  props: Record<string, unknown>
}

/** The two sides of the frame around the signed-in screens: the site's menu and a screen's panel. */
export class SideMenu {
  readonly #panel = shallowRef<RightSidePanel>()
  readonly #isPanelOpen = shallowRef(false)
  /** How many frames are on the page. */
  #frames = 0

  constructor(private readonly qx: Services) {}

  /** What the right-side panel holds for the current screen. */
  get panel(): RightSidePanel | undefined {
    return this.#panel.value
  }

  get isPanelOpen(): boolean {
    return this.#isPanelOpen.value
  }

  /** The items that the people of a site have put into its menu; the current site's without an id. */
  async getCustomMenuItems(siteId?: string): Promise<CustomMenuItem[]> {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    const language = await this.qx.$qxLang.getCurrentLanguage()
    const { default_lang: defaultLanguage } = this.qx.qxCoreConfigConstants
    const lines = site.getStoredConfig('tool_mobile_custommenuitems')
    return readCustomItems(lines, language, defaultLanguage || undefined)
  }

  /** Tells that there is a frame with a place for the panel; answers the way to take it back. */
  addFrame(): () => void {
    this.#frames++
    return () => void this.#frames--
  }

  /**
   * Gives the current screen a panel at the right side, until the user goes to another screen. It
   * shows when `toggleRightSideMenu` opens it. Answers false when there is no place for it.
   */
  showRightSideMenu(
    component: Component | undefined,
    props: Record<string, unknown> = {},
  ): boolean {
    if (!component || !this.#frames) return false
    this.#panel.value = { component, props }
    return true
  }

  /** Takes the panel away. */
  hideRightSideMenu(): boolean {
    if (!this.#frames) return false
    this.#panel.value = undefined
    this.#isPanelOpen.value = false
    return true
  }

  /** Opens or closes the panel, if the screen has one. */
  toggleRightSideMenu(isOpen = !this.isPanelOpen) {
    this.#isPanelOpen.value = isOpen && !!this.panel
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxSideMenu: SideMenu
  }
}
