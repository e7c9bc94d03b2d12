export type TreeNode<T> = T & { children: TreeNode<T>[] }

/**
 * Builds trees from a flat list in which parents precede their children. A node that would exceed
 * `maxDepth` is reparented to its grandparent. Orphans are left out.
 */
export function formatTree<T extends object>(
  list: T[],
  parentField = 'parent',
  idField = 'id',
  rootParentId: number | string = 0,
  maxDepth = 5,
): TreeNode<T>[] {
  const field = (node: object, name: string) => String((node as Record<string, unknown>)[name])
  const visited = new Map<string, { node: TreeNode<T>; depth: number }>()
  const roots: TreeNode<T>[] = []

  for (const item of list) {
    const node = Object.assign(item, { children: [] })
    const place = { node, depth: 1 }
    visited.set(field(node, idField), place)
    if (field(node, parentField) === String(rootParentId)) {
      roots.push(node)
      continue
    }
    let parent = visited.get(field(node, parentField))
    if (parent && parent.depth >= maxDepth) {
      parent = visited.get(field(parent.node, parentField))
      if (parent) Object.assign(node, { [parentField]: Reflect.get(parent.node, idField) })
    }
    parent?.node.children.push(node)
    place.depth = (parent?.depth ?? 0) + 1
  }
  return roots
}
