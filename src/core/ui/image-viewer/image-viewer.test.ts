/*
 * Checks the zoom arithmetic with plain numbers, then the thumbnail and the full-window viewer in
 * a browser. The thumbnail test stops at the entry in `dialogs`, while the last test opens the
 * whole application, so that the image is drawn and its scale can be read from its style.
 */
import { h } from 'vue'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import '@/theme/theme.css'
import { openApplication } from '@/testing/application'
import { bootForTest } from '@/testing/boot'
import { mountForTest } from '@/testing/mount'
import QxImageLink from './QxImageLink.vue'
import { confine, measureFingers, unzoomed, zoomAt } from './zoom'

test('what lies under the fingers follows them', () => {
  const before = measureFingers([
    { x: 10, y: 0 },
    { x: 30, y: 0 },
  ])
  const after = measureFingers([
    { x: 20, y: 40 },
    { x: 60, y: 40 },
  ])
  // The centroid moves from (20, 0) to (40, 40) and the spread grows from 10 to 20. The factor is
  // 2, and x becomes 40 - 20 * 2 = 0.
  const zoom = zoomAt(unzoomed, after.spread / before.spread, before, after)
  expect(zoom).toEqual({ scale: 2, x: 0, y: 40 })
  expect(zoomAt(zoom, 0.1, { x: 5, y: 5 }).scale).toBe(1)
  expect(zoomAt(zoom, 100, { x: 5, y: 5 }).scale).toBe(8)
})

test('an image is moved no further than to its edge', () => {
  const [image, area] = [
    { width: 100, height: 50 },
    { width: 120, height: 200 },
  ]
  const moved = { scale: 2, x: -500, y: 30 }
  // At scale 2 the image is 200 by 100. It is 80 wider than the area, so x stops at -40; it is
  // lower than the area, so y returns to 0.
  expect(confine(moved, image, area)).toEqual({ scale: 2, x: -40, y: 0 })
})

test('a thumbnail opens its image once, by double click or by key', async () => {
  const qx = bootForTest()
  const { dialogs } = qx.$qxOverlays
  mountForTest(qx, () => h(QxImageLink, { img: 'pond.png' }, () => 'Pond'))
  await page.getByText('Pond').dblClick()
  // A double click also sends two single clicks, and a second dialog would make this array too
  // long.
  expect([...dialogs.values()]).toMatchObject([{ props: { image: { url: 'pond.png' } } }])
  dialogs.clear()
  await userEvent.keyboard(' ')
  expect(dialogs.size).toBe(1)
})

test('an image opens on the whole window until the user goes back or elsewhere', async () => {
  const qx = bootForTest()
  await openApplication(qx)
  await vi.waitFor(() => expect(qx.$qxNavigation.current?.name).toBe('qx_login.site'))
  const picture = '<svg xmlns="http://www.w3.org/2000/svg" width="900" height="900"/>'
  const image = { url: `data:image/svg+xml,${encodeURIComponent(picture)}`, alt: 'A pond' }
  const shown = page.getByRole('img', { name: 'A pond' })
  const scale = () =>
    Number((shown.element() as HTMLElement).style.transform.match(/scale\((.+)\)/)![1])

  qx.$qxOverlays.showImage(image)
  await expect.element(shown).toBeVisible()
  await shown.dblClick()
  expect(scale()).toBe(3)
  await userEvent.keyboard('-')
  await vi.waitFor(() => expect(scale()).toBe(2))
  await userEvent.keyboard('{Escape}')
  await expect.element(shown).not.toBeInTheDocument()

  qx.$qxOverlays.showImage(image)
  await expect.element(shown).toBeVisible()
  void qx.$qxNavigation.go('qx_login.sites')
  await expect.element(shown).not.toBeInTheDocument()
})
