import { ref } from 'vue'
import type { Services } from '@/kernel/services'
import { ModuleDownloads } from './module-downloads'
import { ModuleNavigation } from './module-navigation'
import { tapRow } from './module-row'
import { getSectionDownloadId, SectionDownloads } from './section-downloads'
import { getSectionsModules, sectionHasContent } from './sections'
import type { CompletionStatuses, CourseSection } from './types'

/** What course screens, activities and links do with sections and modules. */
export class CourseHelper {
  readonly getSectionDownloadId = getSectionDownloadId
  readonly getSectionsModules = getSectionsModules
  readonly sectionHasContent = sectionHasContent

  /** Statuses and downloads of whole sections. */
  readonly sections: SectionDownloads
  /** The download entries of a module's row and menu. */
  readonly modules: ModuleDownloads

  readonly #navigation: ModuleNavigation
  readonly #isDownloadSectionsEnabled = ref(false)

  constructor(private readonly qx: Services) {
    this.sections = new SectionDownloads(qx)
    this.modules = new ModuleDownloads(qx)
    this.#navigation = new ModuleNavigation(qx)
  }

  /** Whether sections show their download buttons. One reactive flag for all courses. */
  isDownloadSectionsEnabled(): boolean {
    return this.#isDownloadSectionsEnabled.value
  }

  setDownloadSectionsEnabled(isEnabled: boolean): boolean {
    return (this.#isDownloadSectionsEnabled.value = isEnabled)
  }

  /**
   * Prepares the modules of these sections for their rows, and opens the one with `moduleId`. Answers
   * whether any section has content.
   */
  addContentHandlerControllerForSectionModules(
    sections: (CourseSection | undefined)[],
    courseId: number,
    moduleId?: number | string | null,
    completionStatuses?: CompletionStatuses | false,
  ): boolean {
    const { $qxCourseDelegate: delegate } = this.qx
    const shown = sections.filter((section) => section !== undefined).filter(sectionHasContent)
    for (const { id: sectionId, modules = [] } of shown) {
      for (const module of modules) {
        const { id, modname } = module
        if (completionStatuses) module.completionstatus = completionStatuses[id]
        const row = delegate.getContentHandlerControllerFor(modname, module, courseId, sectionId)
        module._controller = row
        if (id === Number(moduleId) && module.uservisible !== false) tapRow(row)
      }
    }
    return shown.length > 0
  }

  navigateToModule(...module: Parameters<ModuleNavigation['navigateToModule']>): Promise<void> {
    return this.#navigation.navigateToModule(...module)
  }

  getModuleCourseIdByInstance(
    ...instance: Parameters<ModuleNavigation['getModuleCourseIdByInstance']>
  ): Promise<number> {
    return this.#navigation.getModuleCourseIdByInstance(...instance)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxCourseHelper: CourseHelper
  }
}
