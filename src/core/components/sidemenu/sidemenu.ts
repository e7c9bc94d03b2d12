import { shallowReactive, shallowRef, type Component } from 'vue'
import type { Services } from '@/kernel/services'
import type { Visit } from '@/kernel/navigation/visit'
import { readCustomItems, type CustomMenuItem } from './custom-items'

/** What a screen has put into the panel at the right side. */
export interface RightSidePanel {
  component: Component
  props: Record<string, unknown>
}

/** The two sides of the frame around the signed-in screens: the site's menu, and a screen's panel. */
export class SideMenu {
  readonly #panels = shallowReactive(new WeakMap<Visit, RightSidePanel>())
  readonly #isPanelOpen = shallowRef(false)

  constructor(private readonly qx: Services) {}

  /** A site's custom menu items, by default the current site's. */
  async getCustomMenuItems(siteId?: string): Promise<CustomMenuItem[]> {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    const language = await this.qx.$qxLang.getCurrentLanguage()
    const { default_lang: defaultLanguage } = this.qx.qxCoreConfigConstants
    const lines = site.getStoredConfig('tool_mobile_custommenuitems')
    return readCustomItems(lines, language, defaultLanguage || undefined)
  }

  /** What the visible screen has put into the right-side panel. */
  get panel(): RightSidePanel | undefined {
    const screen = this.#screen()
    return screen && this.#panels.get(screen)
  }

  get isPanelOpen(): boolean {
    return this.#isPanelOpen.value && !!this.panel
  }

  /**
   * Attaches a right-side panel to the visible screen, closed until it is toggled. Returns false
   * when the screen is outside the site's frame.
   */
  showRightSideMenu(
    component: Component | undefined,
    props: Record<string, unknown> = {},
  ): boolean {
    const screen = this.#screen()
    if (!component || !screen) return false
    this.#panels.set(screen, { component, props })
    return true
  }

  /** Takes the visible screen's panel away. */
  hideRightSideMenu(): boolean {
    const screen = this.#screen()
    this.toggleRightSideMenu(false)
    if (screen) this.#panels.delete(screen)
    return !!screen
  }

  /** Opens or closes the visible screen's panel. */
  toggleRightSideMenu(isOpen = !this.isPanelOpen) {
    this.#isPanelOpen.value = isOpen
  }

  /** The visible screen, when it stands in the frame. */
  #screen(): Visit | undefined {
    const visit = this.qx.$qxNavigation.visits.at(-1)
    return visit?.state.name.startsWith('site.') ? visit : undefined
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxSideMenu: SideMenu
  }
}
