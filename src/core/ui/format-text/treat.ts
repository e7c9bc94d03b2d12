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
import { confineLabels } from './labels'
import { confineStyles } from './styles'
import { embedServiceVideo } from './video'
import { boxWideBlocks } from './wide-blocks'

export interface TreatmentOptions extends ExternalContentOptions {
  /** Adds no image viewer buttons. */
  notAdaptImg?: boolean
}

/**
 * Prepares the links, media, frames and styles of a sanitised text that is still inert. Returns the
 * function to call with its container once it is attached.
 */
export function treatText(
  qx: Services,
  text: HTMLElement,
  { notAdaptImg, ...options }: TreatmentOptions = {},
): (shown: HTMLElement) => void {
  for (const link of text.querySelectorAll('a, area')) {
    makeLink(qx, link, { captureLink: true })
  }
  // The browser looks for an image's map in the whole document, where other texts have maps of the same name.
  const key = Math.random()
  const maps = [...text.querySelectorAll('map')]
  for (const image of text.querySelectorAll<HTMLImageElement>('img[usemap]')) {
    if (maps.some(({ name }) => image.useMap === `#${name}`)) image.useMap += key
    else image.removeAttribute('usemap')
  }
  for (const map of maps) map.name += key
  for (const video of text.querySelectorAll('video')) embedServiceVideo(video)
  for (const medium of text.querySelectorAll('img:not([usemap]), audio, video, iframe')) {
    medium.classList.add('qx-media-adapt-width')
  }
  for (const button of text.querySelectorAll('.button')) {
    if (button.querySelector('a')) button.classList.add('qx-button-with-inner-link')
  }
  text.querySelectorAll('select').forEach(showWholeOptions)
  boxWideBlocks(text)
  confineStyles(text)
  const fitImages = adaptImages(qx, text, options, !notAdaptImg)
  const external = holdExternalContent(text)
  const labels = [...text.querySelectorAll<HTMLLabelElement>('label[for]')]
  const showFrames = holdFrames(qx, text, options)

  return (shown) => {
    fitImages(shown)
    confineLabels(labels, shown)
    showFrames()
    for (const element of external) void showExternalContent(qx, element, options)
  }
}
