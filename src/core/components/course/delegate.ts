import type { HandlerSource } from '@/kernel/resolve'
import { HandlerRegistry, type Handler } from '@/core/sites/handler-registry'
import type { Site } from '@/core/sites/site'
import type { CourseModule, RowInitialiser } from './types'

/** Makes the course rows of one module type. */
export interface CourseModuleHandler extends Handler {
  getController(module: CourseModule, courseId: number, sectionId?: number): RowInitialiser
}

/** The course module handlers by module type. */
export class CourseDelegate extends HandlerRegistry<CourseModuleHandler> {
  protected override readonly kind = 'course module handler'

  /** The add-on that registered each module type. */
  readonly #addons = new Map<string, string>()

  protected override featureName(moduleType: string): string | undefined {
    const addon = this.#addons.get(moduleType)
    return addon && `$qxCourseDelegate_${addon}`
  }

  /** Answers false, and keeps the first handler, when the type has one already. */
  registerContentHandler(
    addon: string,
    moduleType: string,
    handler: HandlerSource<CourseModuleHandler>,
  ): boolean {
    const isRegistered = this.register(moduleType, handler)
    if (isRegistered) this.#addons.set(moduleType, addon)
    return isRegistered
  }

  updateContentHandlers(): Promise<true> {
    return this.updateHandlers()
  }

  /** A type without an enabled handler gets the default row. */
  getContentHandlerControllerFor(
    moduleType: string,
    module: CourseModule,
    courseId: number,
    sectionId?: number,
  ): RowInitialiser {
    const handler: CourseModuleHandler = this.get(moduleType) ?? this.qx.$qxCourseContentHandler
    return handler.getController(module, courseId, sectionId)
  }

  /** Whether the type has a handler, enabled or not. */
  hasContentHandler(moduleType: string): boolean {
    return this.#addons.has(moduleType)
  }

  isModuleDisabledInSite(moduleType: string, site?: Site): boolean {
    const feature = this.featureName(moduleType)
    return !!feature && (site ?? this.qx.$qxSite).isFeatureDisabled(feature)
  }

  async isModuleDisabled(moduleType: string, siteId?: string): Promise<boolean> {
    return this.isModuleDisabledInSite(moduleType, await this.qx.$qxSitesManager.getSite(siteId))
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxCourseDelegate: CourseDelegate
  }
}
