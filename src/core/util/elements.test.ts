/*
 * Renders small pieces of markup and compares offsets, sizes and class names with exact values,
 * which needs real layout. Each test goes through `put` into the one shared body, emptied after
 * each test. The two scrolling tests render the same markup afresh, so no scroll position carries
 * over.
 */
import { afterEach, expect, test } from 'vitest'
import {
  getElementHeight,
  getElementWidth,
  getElementXY,
  isElementOutsideOfScreen,
  replaceClassesInElement,
  scrollToElement,
} from './elements'

afterEach(() => document.body.replaceChildren())

function put(html: string): HTMLElement {
  document.body.innerHTML = html
  document.body.style.margin = '0'
  return document.body.firstElementChild as HTMLElement
}

const scrolling = `
  <div class="area" style="position: relative; height: 100px; overflow: auto; border: 5px solid">
    <div style="position: relative; margin-top: 300px; border: 2px solid; height: 500px">
      <p id="wanted" style="position: absolute; top: 40px; left: 7px; margin: 0">Here</p>
    </div>
  </div>`

test('finds an element inside its scroll area, however far that is scrolled', () => {
  const area = put(scrolling)
  area.scrollTop = 50
  // Left is 7 + 2 and top is 40 + 300 + 2, the offsets plus the inner border. The walk stops at
  // the area, so neither its scrollTop of 50 nor its 5px border counts.
  expect(getElementXY(area, '#wanted', 'area')).toEqual([9, 342])
  expect(getElementXY(area, '#missing', 'area')).toBe(false)
})

test('scrolls to an element, or tells that there is none', () => {
  const area = put(scrolling)
  // The area clips the paragraph, but downwards only the window's edge counts.
  expect(isElementOutsideOfScreen(area.querySelector('#wanted')!, '.area')).toBe(false)
  expect(scrollToElement(area, '#missing', undefined, 'area')).toBe(false)
  expect(area.scrollTop).toBe(0)
  expect(scrollToElement(area, '#wanted', undefined, 'area')).toBe(true)
  expect(area.scrollTop).toBe(342)
  area.scrollTop = 600
  expect(isElementOutsideOfScreen(area.querySelector('#wanted')!, '.area')).toBe(true)
})

test('measures with the chosen edges, added or taken off', () => {
  const box = put(
    '<div style="box-sizing: border-box; height: 60px; width: 90px; padding: 10px 20px; border: 3px solid; margin: 4px"></div>',
  )
  expect(getElementHeight(box)).toBe(60)
  expect(getElementHeight(box, true, true, true)).toBe(94)
  expect(getElementWidth(box, true, false, false, true)).toBe(50)
  // The padding outgrows the set height: the box becomes 86px high, and 86 - 80 - 6 leaves 0.
  box.style.padding = '40px'
  expect(getElementHeight(box, true, false, true, true)).toBe(0)
})

test('measures an element that its style sheet hides, and leaves it hidden', () => {
  const box = put('<p class="box">Text</p><style>.box { display: none; height: 30px }</style>')
  expect(getElementHeight(box)).toBe(30)
  expect(getComputedStyle(box).display).toBe('none')
})

test('replaces the first occurrence of a class in every element that has it', () => {
  // The first "a" in the text "b-a a" is the end of "b-a", so that part changes. The third element
  // lacks the class "a" itself and is not touched.
  const list = put('<div><i class="b-a a"></i><i class="a"></i><i class="b-a"></i></div>')
  replaceClassesInElement(list, { a: 'c' })
  expect([...list.children].map(({ className }) => className)).toEqual(['b-c a', 'c', 'b-a'])
})
