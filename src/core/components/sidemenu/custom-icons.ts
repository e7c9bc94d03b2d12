/** The outlines of all icons, which only the menus of some sites need. */
const outlines = import.meta.glob<string>('/node_modules/ionicons/dist/svg/*-outline.svg', {
  query: '?raw',
  import: 'default',
  eager: true,
})

/** Names of the older set that say something else than today's, without prefix and variant. */
const renamed: Record<string, string> = {
  bell: 'notifications',
  chat: 'chatbubbles',
  chatbox: 'chatbubble',
  chatboxes: 'chatbubbles',
  clock: 'time',
  coffee: 'cafe',
  compose: 'create',
  contact: 'person-circle',
  contacts: 'people',
  edit: 'create',
  email: 'mail',
  filing: 'file-tray',
  fork: 'restaurant',
  forward: 'arrow-redo',
  gear: 'settings',
  headphone: 'headset',
  icecream: 'ice-cream',
  information: 'information-circle',
  ipad: 'tablet-portrait',
  iphone: 'phone-portrait',
  lightbulb: 'bulb',
  locked: 'lock-closed',
  monitor: 'desktop',
  navicon: 'menu',
  paintbrush: 'brush',
  paper: 'newspaper',
  'person-stalker': 'people',
  photos: 'images',
  'pie-graph': 'pie-chart',
  plane: 'airplane',
  printer: 'print',
  'qr-scanner': 'scan',
  reply: 'arrow-undo',
  speakerphone: 'megaphone',
  stats: 'stats-chart',
  telephone: 'call',
  university: 'school',
  unlocked: 'lock-open',
  videocamera: 'videocam',
  wineglass: 'wine',
  world: 'globe',
  wrench: 'build',
}

const fallback = 'link'

/** The icon that comes closest to a name such as "ion-ios-book-outline" or "ion-person-stalker". */
export function findIcon(name: string): string {
  const bare = name.toLowerCase().replace(/^ion-((ios|android|md|social)-)?|-outline$/g, '')
  const words = bare.split('-')
  const shorter = words.map((_, index) => words.slice(0, words.length - index).join('-'))
  const drawn = [...shorter, fallback].map((part) => outline(renamed[part] ?? part)).find(Boolean)
  return `data:image/svg+xml;utf8,${drawn}`
}

function outline(name: string): string | undefined {
  return outlines[`/node_modules/ionicons/dist/svg/${name}-outline.svg`]
}
