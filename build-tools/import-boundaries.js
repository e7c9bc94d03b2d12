import { posix } from 'node:path'

/** From the bottom up; a path belongs to the innermost folder that contains it. */
const layers = ['src/kernel/', 'src/core/util/', 'src/core/', 'src/core/components/', 'src/addons/']

/** An ESLint rule for the boundaries between layers and features. */
export const importBoundaries = {
  meta: { type: 'problem', schema: [] },
  create(context) {
    const toPosix = (path) => path.replaceAll('\\', '/')
    const file = posix.relative(toPosix(context.cwd), toPosix(context.filename))
    const check = (node) => {
      const specifier = node.source?.value
      if (typeof specifier !== 'string') return
      // `import { type A }` is not enough: with verbatimModuleSyntax it still loads the module.
      const isTypeOnly = node.importKind === 'type' || node.exportKind === 'type'
      const message = findViolation(file, specifier, isTypeOnly)
      if (message) context.report({ node: node.source, message })
    }
    return {
      'ImportDeclaration, ImportExpression, ExportNamedDeclaration, ExportAllDeclaration': check,
    }
  },
}

/** Why `file` (relative to the project) may not import `specifier`; undefined when it may. */
export function findViolation(file, specifier, isTypeOnly = false) {
  const target = resolve(file, specifier)
  if (!target) return undefined
  if (runsInNode(target) && !runsInNode(file)) {
    return 'Tours and benchmarks run in Node and must stay out of the bundle.'
  }
  if (file.startsWith('src/core/util/')) {
    if (target === 'src/core/constants') return undefined
    if (target === 'src/kernel/services') return 'core/util is pure. Use core/util-service.'
  }
  if (layerOf(target) > layerOf(file)) {
    return 'Imports run downwards only. Ask for a service, or move what both need.'
  }

  const owner = featureOf(target)
  if (isTypeOnly || !owner || file.startsWith(`${owner}/`)) return undefined
  if (target.startsWith('src/addons/')) {
    return 'Add-ons import only types from one another. Ask for a service.'
  }
  if (target === owner || target.startsWith(`${owner}/screens/`)) {
    return "A feature's module and screens are private. Ask for a service, or embed from its ui/."
  }
  return undefined
}

const runsInNode = (path) => /^src\/.*\/(tour|bench)(\.ts)?$/.test(path)

function resolve(file, specifier) {
  if (specifier.startsWith('@/')) return `src/${specifier.slice(2)}`
  return specifier.startsWith('.') ? posix.join(posix.dirname(file), specifier) : undefined
}

function layerOf(path) {
  const inside = layers.filter((folder) => `${path}/`.startsWith(folder))
  return layers.indexOf(inside.toSorted((a, b) => b.length - a.length)[0])
}

/** A feature's folder. A plug-in lies inside the folder of the add-on that it plugs into. */
function featureOf(path) {
  return path.match(/^src\/(addons\/mod|addons|core\/components)\/[^/]+/)?.[0]
}
