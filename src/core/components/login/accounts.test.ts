import { expect, test } from 'vitest'
import { chooseSignInAddress } from './accounts'

const known = 'https://school.org/kelvra'

test.each([
  ['https://www.school.org/kelvra', true],
  ['https://evil.org/kelvra', false],
  ['https://school.org/kelvra/~teacher', false],
  ['https://school.org:8443/kelvra', false],
  ['http://school.org/kelvra', false],
  ['', false],
])('a password goes to %s: %s', (found, isTaken) => {
  expect(chooseSignInAddress(found, known)).toBe(isTaken ? found : known)
})

test('an upgrade from http to https is accepted', () => {
  expect(chooseSignInAddress(known, 'http://school.org/kelvra')).toBe(known)
})
