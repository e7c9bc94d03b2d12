/** The CSS class for a state name; the same for a screen on its own and in a detail pane. */
export function stateClass(state: string): string {
  const parts = state.split('.')
  return parts.length > 1 ? `qx-${parts[0]}_${parts.at(-1)}` : `qx-${state}`
}
