/** The class of a screen by the name of its state, the same alone and in a right pane. */
export function stateClass(state: string): string {
  const parts = state.split('.')
  return parts.length > 1 ? `qx-${parts[0]}_${parts.at(-1)}` : `qx-${state}`
}
