/*
 * Gathers the text helpers of several modules into one service and adds the methods that need
 * other services, such as the language, the site's URL or navigation. The helpers are attached as
 * fields, while the methods reach the other services through `qx` when they are called. Text for
 * display is first reduced to one language, and only then stripped of markup or shortened.
 */
import type { Services } from '@/kernel/services'
import { roundToDecimals } from '@/core/util/numbers'
import { resolveOnSite } from '@/core/util/urls'
import * as addresses from './addresses'
import * as characters from './characters'
import { parseJSON, safeDecodeURI, safeDecodeURIComponent } from '@/core/util/decoding'
import { shortenText, twoDigits, ucFirst } from './display'
import * as markup from './markup'
import { reduceToLanguage } from './multilang'
import * as pluginFiles from './plugin-files'
import { createSanitiser } from './sanitise'

/**
 * The index is the number of divisions by 1024; each entry ends a language key, as in
 * "qx.core.sizekb".
 */
const sizeUnits = ['sizeb', 'sizekb', 'sizemb', 'sizegb', 'sizetb']

/** The text utilities service. None of its methods throws. */
export class Texts {
  readonly addOrRemoveWWW = addresses.addOrRemoveWWW
  readonly escapeForRegex = addresses.escapeForRegex
  readonly getLastFileWithoutParams = addresses.getLastFileWithoutParams
  readonly getUrlProtocol = addresses.getUrlProtocol
  readonly getUrlScheme = addresses.getUrlScheme
  readonly getUsernameFromUrl = addresses.getUsernameFromUrl
  readonly removeProtocolAndWWW = addresses.removeProtocolAndWWW
  readonly removeSpecialCharactersForFiles = addresses.removeSpecialCharactersForFiles

  readonly hasUnicode = characters.hasUnicode
  readonly hasUnicodeData = characters.hasUnicodeData
  readonly stripUnicode = characters.stripUnicode

  readonly decodeURI = safeDecodeURI
  readonly decodeURIComponent = safeDecodeURIComponent
  readonly parseJSON = parseJSON

  readonly buildMessage = markup.buildMessage
  readonly cleanTags = markup.cleanTags
  readonly countWords = markup.countWords
  /**
   * Replaces a few common entities and keeps tags, whereas `decodeHTMLEntities` parses the text
   * and drops them.
   */
  readonly decodeHTML = markup.decodeHTML
  readonly decodeHTMLEntities = markup.decodeHTMLEntities
  readonly escapeHTML = markup.escapeHTML
  readonly formatHtmlLines = markup.formatHtmlLines
  readonly hasHTMLTags = markup.hasHTMLTags
  readonly plainMessage = markup.plainMessage
  readonly replaceNewLines = markup.replaceNewLines
  /**
   * For null this gives "0", where `escapeHTML` gives an empty string.
   */
  readonly s = markup.s

  readonly getTextPluginfileUrl = pluginFiles.getTextPluginfileUrl
  readonly replacePluginfileUrls = pluginFiles.replacePluginfileUrls
  readonly restorePluginfileUrls = pluginFiles.restorePluginfileUrls

  readonly shortenText = shortenText
  readonly twoDigits = twoDigits
  readonly ucFirst = ucFirst

  /** Parses a site's HTML into a sanitised, inert element. */
  readonly sanitise: (html: string) => HTMLElement

  constructor(private readonly qx: Services) {
    // The callback reads the site's URL for each address, so the sanitiser need not be made again
    // when that URL changes.
    this.sanitise = createSanitiser(qx.qxCoreConfigConstants.customurlscheme, (address) =>
      resolveOnSite(address, qx.$qxSite.getURL()),
    )
  }

  /** A human-readable size, such as "1.5 MB". */
  bytesToSize(bytes: number | undefined | null, precision = 2): string {
    const { $qxLang: language } = this.qx
    // Zero is a valid size and passes; only absent and negative values are not applicable.
    if (bytes === undefined || bytes === null || bytes < 0) {
      return language.instant('qx.core.notapplicable')
    }
    let size = bytes
    let unit = 0
    // 1536 becomes 1.5 with unit 1. The bound keeps `unit` inside the table, so 2048 TB stays in
    // the last unit.
    while (size >= 1024 && unit < sizeUnits.length - 1) {
      size /= 1024
      unit++
    }
    // Plain bytes are not rounded, and a negative precision counts as 2.
    if (unit) size = roundToDecimals(size, precision < 0 ? 2 : precision)
    const unitName = language.instant(`qx.core.${sizeUnits[unit]}`)
    return language.instant('qx.core.humanreadablesize', { size, unit: unitName })
  }

  /** The text in the user's language; optionally without its tags, and truncated. */
  async formatText(
    text: string | undefined | null,
    clean?: boolean,
    singleLine?: boolean,
    shortenLength?: unknown,
  ): Promise<string> {
    // The language comes first, because stripping the tags would also remove the marks that tell
    // the languages apart.
    const translated = await this.treatMultilangTags(text)
    const shown = clean ? markup.cleanTags(translated, singleLine) : translated
    // Accepts 80 as well as "80". An absent length parses to NaN, which fails the comparison
    // below, so the text stays whole, as it does for 0.
    const length = parseInt(String(shortenLength), 10)
    return length > 0 ? shortenText(shown, length) : shown
  }

  /**
   * A site's text for a place without markup, such as an option, a label, a title or a filter: in the
   * language shown (reactive), and on one line.
   */
  plain(html: string | number | undefined | null): string {
    // `??` lets the number 0 through as "0"; only null and undefined become empty.
    const shown = reduceToLanguage(String(html ?? ''), this.qx.$qxLang.shown)
    // "<p>One</p><p>Two</p>" gives "One Two", since `toPlainText` puts a space between lines.
    return markup.toPlainText(shown).replace(/\s+/g, ' ').trim()
  }

  /**
   * Waits for the current language, unlike `plain`, which reads the shown one at once. Empty text
   * skips the wait and gives an empty string.
   */
  async treatMultilangTags(text: string | undefined | null): Promise<string> {
    return text ? reduceToLanguage(text, await this.qx.$qxLang.getCurrentLanguage()) : ''
  }

  /** Opens the text viewer screen. */
  expandText(
    title: string,
    text: string | undefined | null,
    replaceLineBreaks?: boolean,
    component?: string,
    componentId?: string | number,
  ) {
    // Without text no screen opens.
    if (!text) return
    void this.qx.$qxNavigation.go('site.qx_textviewer', {
      title,
      content: text,
      replacelinebreaks: replaceLineBreaks,
      component,
      componentId,
    })
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxText: Texts
  }
}
