import { ucFirst } from '@/core/text/display'

/** "forum" gives "qxaModForum". */
export function componentOf(type: string): string {
  return `qxaMod${ucFirst(type)}`
}

/** "site.mod_quiz" for the index screen, "site.mod_quiz-player" for the screen "player". */
export function stateOf(type: string, screen = 'index'): string {
  return screen === 'index' ? `site.mod_${type}` : `site.mod_${type}-${screen}`
}

/** The reverse of `componentOf`. */
export function typeOf(component: string): string {
  return component.slice('qxaMod'.length).toLowerCase()
}
