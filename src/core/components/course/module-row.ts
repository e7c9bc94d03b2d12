import { effectScope, onScopeDispose, reactive } from 'vue'
import type { ModuleRow, RowInitialiser } from './types'

/** Makes a row's state. `stop` ends whatever the initialiser subscribed to. */
export function startRow(initialise: RowInitialiser): { row: ModuleRow; stop(): void } {
  const row = reactive<ModuleRow>({ title: '', icon: '' })
  const scope = effectScope(true)
  scope.run(() => {
    const end = initialise(row)
    if (end) onScopeDispose(end)
  })
  return { row, stop: () => scope.stop() }
}

/** Opens a module as a tap on its row would, without drawing the row. */
export function tapRow(initialise: RowInitialiser) {
  const { row, stop } = startRow(initialise)
  try {
    row.action?.()
  } finally {
    stop()
  }
}
