/*
 * Checks which coordinate texts become shapes on a 400 by 300 image, and where their labels go.
 */
import { expect, test } from 'vitest'
import { readShape } from './shapes'

const image = { width: 400, height: 300 }

// The polygon drops 500,9 and "x"; its anchor is halfway between the extremes, (0 + 100) / 2 = 50.
test.each([
  ['circle', 'at 50,60;20', { cx: 50, cy: 60, r: 20 }, { x: 50, y: 60 }],
  ['circle', '410,10;30', { cx: 410, cy: 10, r: 30 }, { x: 410, y: 10 }],
  ['rectangle', '10,20;100,50', { x: 10, y: 20, width: 100, height: 50 }, { x: 60, y: 45 }],
  ['polygon', '0,0;100,0;500,9;100,100;x', { points: '0,0 100,0 100,100' }, { x: 50, y: 50 }],
])('the %s "%s" is drawn', (name, coords, attributes, anchor) => {
  expect(readShape(name, coords, image)).toMatchObject({ attributes, anchor })
})

// The first circle starts at 450 - 30 = 420, beyond the width of 400.
test.each([
  ['circle', '450,10;30'],
  ['circle', '50,60'],
  ['rectangle', '380,10;40,10'],
  ['polygon', '0,0;100,0'],
  ['ellipse', '50,60;20'],
])('the %s "%s" is not', (name, coords) => {
  expect(readShape(name, coords, image)).toBeUndefined()
})
