/*
 * Checks which site address `siteOfPage` cuts out of a page URL.
 */
import { expect, test } from 'vitest'
import { siteOfPage } from './page-address'

test.each([
  ['https://school.example/learn/login/index.php', 'https://school.example/learn'],
  ['school.example/course/view.php?id=5#section-2', 'school.example'],
  ['https://school.example/my/', 'https://school.example'],
  ['https://school.example/?redirect=0', 'https://school.example/'],
  ['https://course/learn', undefined],
  ['https://school.example/mycollege', undefined],
])('%s belongs to %s', (address, site) => {
  expect(siteOfPage(address)).toBe(site)
})
