/*
 * Turns the gaps of a text into drops, each tied to a hidden input, and hands them with fixed
 * rules to the shared drops renderer, which it starts.
 */
import type { Services } from '@/kernel/services'
import { DropsRenderer, type Drop, type DropRules } from './drops'
import { classNumber, findAll } from './markup'
import type { DragRenderer, RenderedQuestion } from './renderer'

/**
 * A saved value that no free drag can fill is reset to "0", and a gap of another group leaves the
 * selection standing.
 */
const rules: DropRules = {
  type: 'ddwtos',
  tray: '.answercontainer',
  selectedClass: 'selected',
  emptyValue: '0',
  minInfiniteCount: 0,
  keepsSelectionOnWrongGroup: true,
  emptiesUnusableValues: true,
}

/** Words that go into the gaps of a text. The n-th input belongs to place n. */
export class DdwtosRender {
  constructor(private readonly qx: Services) {}

  init_question({ area, inputs }: RenderedQuestion, readonly: boolean): DragRenderer {
    // Labels count gaps in document order, but inputs follow the class: "place3" takes
    // `inputs[2]`.
    const drops = findAll(area, 'span.drop').map((element, index): Drop => ({
      element,
      group: classNumber(element, 'group'),
      label: this.qx.$qxLang.instant('qx.question.gapno', { $a: index + 1 }),
      input: inputs[(classNumber(element, 'place') ?? 0) - 1],
    }))
    return new DropsRenderer(this.qx, area, readonly, drops, rules).start()
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaQtypeDdwtosRender: DdwtosRender
  }
}
