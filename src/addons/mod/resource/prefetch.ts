/*
 * Adapts the shared content download to resources, adjusting the package status and asking the
 * resource service whether a module is shown in an iframe and so needs its own folder.
 */
import { ContentPrefetch } from '@/core/components/course/activity/content/prefetch'
import type { CourseModule } from '@/core/components/course/types'
import { qxCoreDownloaded, qxCoreOutdated, type PackageStatus } from '@/core/constants'
import { qxaModResourceComponent } from './resource'

export class ResourcePrefetch extends ContentPrefetch {
  override readonly component = qxaModResourceComponent

  /** Files in outside repositories always count as outdated: the site does not learn of their changes. */
  override determineStatus(status: PackageStatus, _canCheck: boolean, module: CourseModule) {
    const hasExternalFile = module.contents?.[0]?.isexternalfile
    // Only the first file counts. Other statuses pass unchanged, as does a module without
    // contents.
    return status === qxCoreDownloaded && hasExternalFile ? qxCoreOutdated : status
  }

  protected override hasOwnFolder(module: CourseModule): boolean {
    return this.qx.$qxaModResource.isDisplayedInIframe(module)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModResourcePrefetchHandler: ResourcePrefetch
  }
}
