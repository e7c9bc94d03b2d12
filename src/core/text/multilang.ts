import { matchLanguage } from '@/core/util/language-tags'

/** An element with a language, by its positions in the text. */
interface Block {
  start: number
  contentStart: number
  contentEnd: number
  end: number
  language: string
  /** Whether its author marked it as a translation. */
  isMarked: boolean
}

const tag = /<(\/?)(lang|span)\b((?:[^<>"']|"[^"]*"|'[^']*')*)>/gi
const languageAttribute = /(?:^|\s)lang\s*=\s*["']?([\w-]+)/i
const multilangClass = /(?:^|\s)class\s*=\s*["']?[^"']*\bmultilang\b/i

/** A field, or a gap for a dragged answer, which must not be cut out with a translation. */
const answerPlace = /<(?:input|select|textarea)\b|\sclass\s*=\s*"[^"]*\bplace\d/i

/**
 * Keeps one of the translations in a text: that in the user's language, or else the first. Translations
 * are `<lang>` elements, those of the class "multilang", and neighbours that can be nothing else. Any
 * other `lang` attribute only says which language some words are in, or whole paragraphs.
 */
export function reduceToLanguage(text: string, language: string): string {
  const blocks = findBlocks(text)
  const marked = blocks.filter(({ isMarked }) => isMarked)
  const cuts = toRuns(blocks, text).flatMap((run) => {
    if (!run[0].isMarked && !areTranslations(run, text)) return []
    // Neighbours are translations of one another, so one of them stays. A block that stands alone may have
    // its translations anywhere in the text.
    const chosen = choose(run.length > 1 ? run : marked, language)
    return run.flatMap((block) =>
      block.language === chosen
        ? [
            [block.start, block.contentStart],
            [block.contentEnd, block.end],
          ]
        : [[block.start, block.end]],
    )
  })
  return cut(text, cuts)
}

const option =
  /(<option\b(?:[^<>"']|"[^"]*"|'[^']*')*>)([^]*?)(?=<\/?(?:optgroup|option|select)\b)/gi

/** Leaves one language in each `<option>`. Works on the source, as a parser drops the language tags there. */
export function reduceOptions(html: string, language: string): string {
  return html.replace(
    option,
    (_, tag: string, content: string) => tag + reduceToLanguage(content, language),
  )
}

/** All blocks, also those inside others, in the order of the text. */
function findBlocks(text: string): Block[] {
  const open: { name: string; attributes: string; start: number; contentStart: number }[] = []
  const blocks: Block[] = []
  for (const { 0: found, 1: slash, 2: written, 3: attributes, index } of text.matchAll(tag)) {
    const name = written.toLowerCase()
    const end = index + found.length
    if (!slash) {
      open.push({ name, attributes, start: index, contentStart: end })
      continue
    }
    const position = open.findLastIndex((element) => element.name === name)
    if (position < 0) continue
    const [{ start, contentStart, attributes: own }] = open.splice(position)
    const language = languageAttribute.exec(own)?.[1].toLowerCase().replaceAll('_', '-')
    const isMarked = name === 'lang' || multilangClass.test(own)
    if (!language || (!isMarked && /[\r\n]/.test(text.slice(start, end)))) continue
    blocks.push({ start, contentStart, contentEnd: index, end, language, isMarked })
  }
  return blocks.sort((a, b) => a.start - b.start)
}

/** Groups the blocks that follow one another directly; between marked ones there may be spaces. */
function toRuns(blocks: Block[], text: string): Block[][] {
  const runs: Block[][] = []
  /** The runs that the next block may continue, by the position at which it would have to start. */
  const unfinished = new Map<number, Block[]>()
  for (const block of blocks) {
    const before = unfinished.get(block.start)
    const run = before?.[0].isMarked === block.isMarked ? before : []
    if (!run.length) runs.push(run)
    run.push(block)
    const spaces = block.isMarked ? text.slice(block.end).search(/\S|$/) : 0
    unfinished.set(block.end + spaces, run)
  }
  return runs
}

function choose(blocks: Block[], language: string): string {
  const offered = blocks.map((block) => block.language)
  return matchLanguage(language, offered) ?? offered[0]
}

/**
 * Whether neighbours that are not marked as translations translate each other. Word processors also set
 * `lang` on every few words: then a language recurs, or a sentence runs on into the next block.
 */
function areTranslations(run: Block[], text: string): boolean {
  const languages = new Set(run.map(({ language }) => language.split('-')[0]))
  if (run.length < 2 || languages.size < run.length) return false
  const contents = run.map(({ contentStart, contentEnd }) => text.slice(contentStart, contentEnd))
  if (contents.some((html) => answerPlace.test(html))) return false
  const runsOn = (next: string, index: number) =>
    index > 0 && (/(\s|&nbsp;)$/.test(contents[index - 1]) || /^([\s.,;:!?)]|&nbsp;)/.test(next))
  return !contents.some(runsOn)
}

function cut(text: string, ranges: number[][]): string {
  let rest = ''
  let position = 0
  for (const [start, end] of ranges.sort(([a], [b]) => a - b)) {
    rest += text.slice(position, start)
    position = Math.max(position, end)
  }
  return rest + text.slice(position)
}
