/** The whole Ionicons set. This module is loaded lazily, for sites with custom menu items or add-ons. */
const svgs = import.meta.glob<string>(
  ['/node_modules/ionicons/dist/svg/*-outline.svg', '/node_modules/ionicons/dist/svg/logo-*.svg'],
  { query: '?raw', import: 'default', eager: true },
)

/** Legacy Ionicons names (without prefix and variant) and their current equivalents. */
const renamed: Record<string, string> = {
  bar: 'wine',
  bell: 'notifications',
  bolt: 'flash',
  box: 'cube',
  chat: 'chatbubbles',
  chatbox: 'chatbubble',
  chatboxes: 'chatbubbles',
  clock: 'time',
  coffee: 'cafe',
  compose: 'create',
  contact: 'person-circle',
  contacts: 'people',
  drafts: 'mail-open',
  edit: 'create',
  email: 'mail',
  'erlenmeyer-flask': 'flask',
  favorite: 'heart',
  filing: 'file-tray',
  fork: 'restaurant',
  forward: 'arrow-redo',
  gear: 'settings',
  hand: 'hand-left',
  hangout: 'chatbubbles',
  headphone: 'headset',
  icecream: 'ice-cream',
  information: 'information-circle',
  ipad: 'tablet-portrait',
  iphone: 'phone-portrait',
  jet: 'airplane',
  knife: 'restaurant',
  levels: 'options',
  lightbulb: 'bulb',
  lock: 'lock-closed',
  'lock-combination': 'lock-closed',
  locked: 'lock-closed',
  loop: 'sync',
  microphone: 'mic',
  minus: 'remove',
  monitor: 'desktop',
  more: 'ellipsis-horizontal',
  mouse: 'desktop',
  'music-note': 'musical-note',
  navicon: 'menu',
  network: 'git-network',
  paintbrush: 'brush',
  paper: 'newspaper',
  paperclip: 'attach',
  paperplane: 'paper-plane',
  partlysunny: 'partly-sunny',
  'person-stalker': 'people',
  personadd: 'person-add',
  photos: 'images',
  pie: 'pie-chart',
  'pie-graph': 'pie-chart',
  plane: 'airplane',
  plus: 'add',
  printer: 'print',
  'qr-scanner': 'scan',
  quote: 'chatbox',
  record: 'recording',
  reply: 'arrow-undo',
  scissors: 'cut',
  snowy: 'snow',
  speakerphone: 'megaphone',
  spoon: 'restaurant',
  stats: 'stats-chart',
  telephone: 'call',
  textsms: 'chatbox',
  thumbsdown: 'thumbs-down',
  thumbsup: 'thumbs-up',
  tshirt: 'shirt',
  undo: 'arrow-undo',
  university: 'school',
  unlock: 'lock-open',
  unlocked: 'lock-open',
  upload: 'cloud-upload',
  videocamera: 'videocam',
  wand: 'color-wand',
  waterdrop: 'water',
  wineglass: 'wine',
  world: 'globe',
  wrench: 'build',
}

/**
 * Tried last by `findIcon`, so that an unknown name still yields a picture. It has to be the name
 * of an icon in the set.
 */
const fallback = 'link'

/** The icon that comes closest to a name such as "ion-ios-book-outline" or "ion-person-stalker". */
export function findIcon(name: string): string {
  // The `g` flag lets both alternatives apply to one name: "ion-ios-book-outline" loses its prefix
  // and its suffix and becomes "book".
  const bare = name.toLowerCase().replace(/^ion-((ios|android|md|social)-)?|-outline$/g, '')
  const words = bare.split('-')
  // Drops words from the end, one at a time: "gear-b" gives "gear-b" and then "gear".
  const shorter = words.map((_, index) => words.slice(0, words.length - index).join('-'))
  // Takes the first candidate that has a file, so longer names win over shorter ones. The renaming
  // is applied to each candidate: "person-stalker" becomes "people" before it could be cut to
  // "person", and "gear-b" finds nothing until "gear" becomes "settings".
  const svg = [...shorter, fallback].map((part) => svgOf(renamed[part] ?? part)).find(Boolean)
  return `data:image/svg+xml;utf8,${svg}`
}

/**
 * Looks for the outline variant first and for a logo after that. Returns undefined if neither
 * exists, which makes `findIcon` go on to its next candidate.
 */
function svgOf(name: string): string | undefined {
  // The keys of `svgs` are the paths that the glob matched, so this folder has to agree with the
  // patterns there.
  const folder = '/node_modules/ionicons/dist/svg'
  return svgs[`${folder}/${name}-outline.svg`] ?? svgs[`${folder}/logo-${name}.svg`]
}
