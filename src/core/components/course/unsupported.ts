/** Why a module has no screen in the application. */
export interface Obstacles {
  isDisabledInSite: boolean
  /** A handler is registered, so the site lacks something that it needs. */
  isSupportedByTheApp: boolean
  isContributedPlugin: boolean
}

/** Language keys. */
export interface Explanation {
  heading: string
  message: string
  advice?: string
}

const advice = 'qx.course.askadmintosupport'

export function explainUnsupported(obstacles: Obstacles): Explanation | undefined {
  const { isDisabledInSite, isSupportedByTheApp, isContributedPlugin } = obstacles
  if (isDisabledInSite) {
    return { heading: 'qx.core.uhoh', message: 'qx.course.activitydisabled', advice }
  }
  if (isSupportedByTheApp) {
    const message = 'qx.course.activitynotyetviewablesiteupgradeneeded'
    return isContributedPlugin ? undefined : { heading: 'qx.core.whoops', message }
  }
  return isContributedPlugin
    ? { heading: 'qx.core.uhoh', message: 'qx.course.activitynotyetviewableremoteaddon', advice }
    : { heading: 'qx.core.sorry', message: 'qx.course.activitynotyetviewableinapp' }
}
