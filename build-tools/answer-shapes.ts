import { join } from 'node:path'
import type { Plugin } from 'vite'
import { listWireFiles, readAnswerShapes } from './answer-types.ts'

/** Fills the table in `answer-shapes.ts` from the types of the answers. */
export function answerShapes(root: string): Plugin {
  const table = join(root, 'src/core/sites/calls/answer-shapes.ts')
  return {
    name: 'answer-shapes',
    load(id) {
      if (id !== table) return
      for (const file of listWireFiles()) this.addWatchFile(file)
      return `export const answerShapes = ${JSON.stringify(readAnswerShapes())}`
    },
  }
}
