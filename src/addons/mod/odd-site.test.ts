/*
 * Downloads every downloadable module of course 2 from the practice site's "odd" variant, one
 * after the other, and expects no failure. Failures are collected with the module's name instead
 * of ending the loop, so one run shows them all.
 */
import { expect, test } from 'vitest'
import { getSectionsModules } from '@/core/components/course/sections'
import { bootForTest, usualModules } from '@/testing/boot'
import { openPracticeSite } from '@/testing/practice-site'
import { signIn } from '@/testing/signed-in'

test('everything that can be downloaded is downloaded from an odd site, too', async () => {
  const qx = bootForTest({ modules: usualModules })
  // Downloads need the file system.
  await qx.$qxApp.ready()
  await signIn(qx, 'student', await openPracticeSite('odd'))
  const { $qxCourse: course, $qxCoursePrefetchDelegate: downloads } = qx
  await downloads.updateHandlers()
  const modules = getSectionsModules(await course.getSections(2, false, true))
  const failures: string[] = []
  for (const module of modules) {
    // Skips the lesson "Microscope licence", whose download asks for a password.
    if (module.name.includes('licence')) continue
    if ((await downloads.getModuleStatus(module, 2)) === 'notdownloadable') continue
    await downloads.prefetchModule(module, 2).catch((failure) => {
      failures.push(`${module.name}: ${failure}`)
    })
  }
  // Guards against an empty or short course list, with which the check for failures would pass
  // without testing much.
  expect(modules.length).toBeGreaterThan(20)
  expect(failures).toEqual([])
})
