/*
 * Turns the site's zone data into drops on a background image and hands them to a renderer. For
 * each entry, init_question lays an element over the picture and pairs it with the input that
 * stores its answer. The inherited DropsRenderer does the selecting, placing and writing; the
 * subclass here adds the image widths and the picture's scale.
 */
import type { Services } from '@/kernel/services'
import { DropsRenderer, type Drop, type DropRules } from './drops'
import { addElement, findAll } from './markup'
import { parsePoint, Picture } from './picture'
import type { DragRenderer, RenderedQuestion } from './renderer'

/** The drop zones of the site's initialisation data, by place number. */
export type SiteDrops = Record<string, SiteDrop>

interface SiteDrop {
  group: number | string
  text?: string
  /** The top left corner in the image's natural pixels, such as "120,45". */
  xy: string
  fieldname: string
}

const rules: DropRules = {
  type: 'ddimageortext',
  tray: '.dragitems',
  selectedClass: 'beingdragged',
  emptyValue: '',
  minInfiniteCount: 1,
  keepsSelectionOnWrongGroup: false,
  emptiesUnusableValues: false,
}

class ImageRenderer extends DropsRenderer {
  constructor(
    qx: Services,
    area: HTMLElement,
    readonly: boolean,
    drops: Drop[],
    private readonly picture: Picture,
  ) {
    super(qx, area, readonly, drops, rules)
    // The images must have loaded by now, as naturalWidth is 0 before that. Copies in the zones
    // are clones, so they carry the property too.
    for (const image of findAll<HTMLImageElement>(area, '.drag img')) {
      image.style.setProperty('--natural-width', `${image.naturalWidth}px`)
    }
  }

  /** The items shrink with the background. */
  protected override fit() {
    // Has to come before super.fit(), which measures the homes and would otherwise size the zones
    // for the previous scale.
    this.area.style.setProperty('--proportion', String(this.picture.proportion))
    super.fit()
  }
}

/** Images and labels that go onto zones of a background image. */
export class DdimageortextRender {
  constructor(private readonly qx: Services) {}

  init_question(question: RenderedQuestion, readonly: boolean, drops: SiteDrops): DragRenderer {
    const { area, inputs } = question
    const picture = new Picture(area)
    const layer = picture.addLayer(area, 'dropzones')
    const zones = Object.entries(drops).map(([place, { group, text, xy, fieldname }]): Drop => {
      const element = addElement(layer, 'div', `dropzone group${group} place${place}`)
      const label = text || this.qx.$qxLang.instant('qx.question.dropzoneno', { $a: place })
      // Only the first colon is replaced: "a:1_p1" finds the id "a_1_p1". A zone without an input
      // accepts no drag.
      const input = inputs.find(({ id }) => id === fieldname.replace(':', '_'))
      if (text) element.title = text
      picture.position(element, parsePoint(String(xy)) ?? { x: 0, y: 0 })
      return { element, group: Number(group), label, input }
    })
    return new ImageRenderer(this.qx, area, readonly, zones, picture).start()
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaQtypeDdimageortextRender: DdimageortextRender
  }
}
