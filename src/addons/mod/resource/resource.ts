import {
  findFrameAddress,
  mapFilePaths,
  relativePathOf,
} from '@/core/components/course/activity/content/files'
import { ContentService } from '@/core/components/course/activity/content/service'
import type { CourseModule, ModuleContent } from '@/core/components/course/types'
import { canBeEmbedded, getFileExtension } from '@/core/files/mime'
import { DISPLAY_AUTO, DISPLAY_EMBED, embedFile, isHtmlFile } from './display'
import { markHtmlLink } from './html-link'
import { MainFile } from './main-file'
import type { ResourceRecord } from './wire'

export const qxaModResourceComponent = 'qxaModResource'

/** Resources: one file, or an HTML page with its companions. The first file decides how it shows. */
export class Resource extends ContentService<ResourceRecord> {
  readonly component = qxaModResourceComponent

  isDisplayedInIframe({ contents: [file] = [] }: CourseModule): boolean {
    return !!file && this.qx.$qxFS.isAvailable() && isHtmlFile(file.filename)
  }

  isDisplayedEmbedded({ contents: [file] = [] }: CourseModule, display?: number): boolean {
    if (!file || !this.qx.$qxFS.isAvailable()) return false
    const isAllowed = display === DISPLAY_AUTO || display === DISPLAY_EMBED
    return isAllowed && canBeEmbedded(getFileExtension(file.filename))
  }

  async getIframeSrc(module: CourseModule): Promise<string> {
    const file = module.contents?.[0]
    return (file && (await findFrameAddress(this.qx, module, file))) ?? Promise.reject()
  }

  /** The markup has the site's address, which `QxFormatText` replaces with the downloaded copy. */
  async getEmbeddedHtml({ id, contents = [] }: CourseModule): Promise<string> {
    await (await this.#mainFile(contents, id)).locate()
    return embedFile(contents[0])
  }

  /** Hands the first file to another application. */
  async openFile(contents: ModuleContent[], moduleId: number): Promise<void> {
    await (await this.#mainFile(contents, moduleId)).open()
  }

  /** One page of a resource as markup for showing it without a frame: the first, or that at `target`. */
  getResourceHtml(contents: ModuleContent[], moduleId: number, target?: string): Promise<string> {
    const page = target ? contents.find((file) => relativePathOf(file) === target) : contents.at(0)
    if (!page?.fileurl) {
      this.qx.$qxLog.debug('Could not locate the index page')
      return Promise.reject()
    }
    const paths = mapFilePaths(contents.filter((file) => file !== page))
    return this.readHtml(page, moduleId, paths, markHtmlLink)
  }

  async #mainFile([file]: ModuleContent[], moduleId: number): Promise<MainFile> {
    if (!file) return Promise.reject()
    return new MainFile(this.qx, await this.site(), file, [this.component, moduleId])
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModResource: Resource
  }
}
