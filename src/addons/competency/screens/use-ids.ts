import { useView } from '@/kernel/navigation/view'

/** The screen's parameters as whole numbers; 0 for one that is not given. */
export function useIds<Name extends string>(...names: Name[]): Record<Name, number> {
  const { params } = useView()
  const entries = names.map((name) => [name, parseInt(String(params[name]), 10) || 0])
  return Object.fromEntries(entries)
}
