import { toField, unwrapLinks } from '@/core/components/question/markup'
import { directiveInit } from '@/core/components/question/models'
import type { Field, ShownQuestion } from '@/core/components/question/types'
import type { TextParts } from '@/core/ui/format-text/parts'
import { parseInertly, serialise } from '@/core/util/inert'
import type { SiteDrops } from './image-renderer'
import { addElement, findAll } from './markup'
import type { SiteZones } from './zones'

/* These functions read a question's HTML. Each returns nothing when that lacks what it needs. */

export interface DragModel {
  /** The question text, unless it is part of the area. */
  text?: string
  /** The HTML that the renderer takes over. */
  area: string
  parts?: TextParts
  inputs: (Field & { id: string; class: string })[]
  readonly: boolean
  hasBackground: boolean
}

interface InitData {
  drops?: SiteDrops
  dropzones?: SiteZones
  readonly?: boolean
}

export function readImageQuestion(question: ShownQuestion) {
  const start = directiveInit(question)
  const area = start?.root.querySelector<HTMLElement>('.ddarea')
  if (!start || !area) return undefined
  const { drops, readonly } = initData(question)
  findAll(area, 'img.draghome').forEach(wrapImageHome)
  const inputs = takeInputs(area)
  const model = { text: start.text, area: area.outerHTML, inputs, readonly: !!readonly }
  return { ...model, hasBackground: true, drops: drops ?? {} }
}

/** `markCorrectness` treats the right and wrong marks of a review. */
export function readTextQuestion(
  question: ShownQuestion,
  markCorrectness: (root: HTMLElement) => TextParts,
): DragModel | undefined {
  const root = parseInertly(question.html)
  const text = root.querySelector('.qtext')
  const answers = root.querySelector('.answercontainer')
  if (!text || !answers) return undefined
  const parts = markCorrectness(root)
  const inputs = takeInputs(root)
  root.replaceChildren(text, answers)
  const readonly = answers.classList.contains('readonly')
  return { area: serialise(root), parts, inputs, readonly, hasBackground: false }
}

export function readMarkerQuestion(question: ShownQuestion) {
  const start = directiveInit(question)
  const area = start?.root.querySelector<HTMLElement>('.ddarea')
  const form = start?.root.querySelector('.ddform')
  if (!start || !area || !form) return undefined
  const { dropzones, readonly } = initData(question)
  const zones = dropzones ?? []
  const inputs = takeInputs(form)
  // The style sheet draws the cross-hair, so it needs no connection.
  for (const crossHair of findAll(area, '.draghome .target')) crossHair.remove()
  addZoneLabels(area, zones)
  area.append(start.root.querySelector('.wrongparts') ?? '')
  const model = { text: start.text, area: area.outerHTML, inputs, readonly: !!readonly }
  return { ...model, hasBackground: true, zones }
}

function initData({ initObjects }: ShownQuestion): InitData {
  return initObjects ?? {}
}

/** Takes the hidden inputs out, so that they stay in the form whatever becomes of the area. */
function takeInputs(container: Element): DragModel['inputs'] {
  const selector = 'input[type=hidden]:not([name*=sequencecheck])'
  return findAll<HTMLInputElement>(container, selector).map((input) => {
    input.remove()
    return { ...toField(input), id: input.id, class: input.className }
  })
}

function wrapImageHome(image: HTMLElement) {
  const home = image.ownerDocument.createElement('div')
  home.className = image.className
  image.className = ''
  image.replaceWith(home)
  home.append(image)
}

/** The labels are the site's HTML: as part of the area they are sanitised with it. */
function addZoneLabels(area: HTMLElement, zones: SiteZones) {
  const layer = area.querySelector('div.markertexts') ?? addElement(area, 'div', 'markertexts')
  for (const [number, { markertext }] of Object.entries(zones)) {
    if (!markertext) continue
    const label = addElement(layer, 'button', `qx-zone-label markertext markertext${number}`)
    label.setAttribute('type', 'button')
    label.append(...parseInertly(markertext).childNodes)
    unwrapLinks(label)
  }
}
