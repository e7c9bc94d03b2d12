import type { Services } from '@/kernel/services'
import {
  holdExternalContent,
  showExternalContent,
  type ExternalContentOptions,
} from '../external-content'
import { showWholeOptions } from '../forms/ios-select-fix'
import { makeLink } from '../links/links'
import { holdFrames } from './frames'
import { adaptImages } from './images'
import { confineStyles } from './styles'
import { embedServiceVideo } from './video'

export interface TreatmentOptions extends ExternalContentOptions {
  /** Leaves images as they are, without a way to their full size. */
  notAdaptImg?: boolean
}

/**
 * Makes the elements of a text behave like everything in the application. The text has been
 * sanitised and does not stand on the page yet. Answers what is left to do in the element that shows
 * it then.
 */
export function treatText(
  qx: Services,
  text: HTMLElement,
  { notAdaptImg, ...options }: TreatmentOptions = {},
): (shown: HTMLElement) => void {
  for (const link of text.querySelectorAll('a, area')) {
    makeLink(qx, link, { captureLink: true })
  }
  for (const video of text.querySelectorAll('video')) embedServiceVideo(video)
  for (const medium of text.querySelectorAll('img, audio, video, iframe')) {
    medium.classList.add('qx-media-adapt-width')
  }
  for (const button of text.querySelectorAll('.button')) {
    if (button.querySelector('a')) button.classList.add('qx-button-with-inner-link')
  }
  text.querySelectorAll('select').forEach(showWholeOptions)
  confineStyles(text)
  const offerFullSizes = notAdaptImg ? () => {} : adaptImages(qx, text, options)
  const external = holdExternalContent(text)
  const showFrames = holdFrames(qx, text)

  return (shown) => {
    offerFullSizes(shown)
    showFrames()
    for (const element of external) void showExternalContent(qx, element, options)
  }
}
