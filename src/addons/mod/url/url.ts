import { ContentService } from '@/core/components/course/activity/content/service'
import { reportModuleView } from '@/core/components/course/activity/report-view'
import type { CourseModule } from '@/core/components/course/types'
import { openLink } from '@/core/ui/links/links'
import type { UrlRecord } from './wire'

const qxaModUrlComponent = 'qxaModUrl'

/** Activities that point to one web address. */
export class Url extends ContentService<UrlRecord> {
  readonly component = qxaModUrlComponent

  override async isPluginEnabled(): Promise<boolean> {
    return true
  }

  /** The activity's record. On a site without records, the address is the module's first content. */
  override recordOf(module: CourseModule): UrlRecord {
    return { ...super.recordOf(module), externalurl: module.contents?.[0]?.fileurl }
  }

  /**
   * Reports the view and opens the address, by default that in the module's contents, without waiting for the
   * report.
   */
  access(module: CourseModule, courseId: number, url?: string): Promise<void> {
    reportModuleView(this.qx, module, courseId, this.logView(module.instance))
    return this.open(url ?? this.#findAddress(module, courseId))
  }

  /** Opens an address in the application if that can show it, and otherwise in the browser. */
  async open(url: string | Promise<string>): Promise<void> {
    await this.qx.$qxUtil.perform(
      async () => openLink(this.qx, await url, { captureLink: true }),
      'qx.core.errorloadingcontent',
    )
  }

  async #findAddress(module: CourseModule, courseId: number): Promise<string> {
    await this.qx.$qxCourse.loadModuleContents(module, courseId)
    return module.contents?.[0]?.fileurl ?? Promise.reject()
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModUrl: Url
  }
}
