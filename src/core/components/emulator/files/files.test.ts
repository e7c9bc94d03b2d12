/*
 * Starts the application without the browser's file system request and expects an alert. The stub
 * must precede the boot, which looks for storage.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { openApplication } from '@/testing/application'
import { bootForTest } from '@/testing/boot'

test('a browser without a sandboxed file system is told at the start', async () => {
  vi.stubGlobal('webkitRequestFileSystem', undefined)
  await openApplication(bootForTest())
  await expect.element(page.getByRole('alertdialog')).toHaveTextContent('cannot store files here')
})
