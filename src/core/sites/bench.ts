/*
 * Times how long a switch from one student to the next takes on a shared computer, as a ratio to
 * the same switch with 2 accounts. Each run signs two users in through the interface, multiplies
 * the stored record inside the page and restarts the application, before the returned function
 * times one switch per call.
 */
import { compareFigures, time, type Bench, type Benchmark, type Benchmarks } from '#bench'

const users = { oliver: 'Oliver Grant', student: 'Maya Lindqvist' }

/** A computer on which so many people have signed in and out; the last one still has the application open. */
async function openShared(bench: Bench, accounts: number) {
  const app = await bench.openAppOnDisk()
  app.site.state.settings.config.tool_mobile_forcelogout = '1'
  const course = app.page.locator('body:has(nav.menu) .ion-page article h2').first()
  for (const username of Object.keys(users)) {
    await app.signIn(username)
    await app.find('Introduction to Biology')
    if (username === 'oliver') {
      await app.menu('Log out')
      await app.click('Add a site')
    }
  }
  // Two accounts are real, so 30 accounts take 28 copies, and 2 take none.
  await app.page.evaluate(copyAccount, accounts - 2)
  await app.start()
  // The first synchronisation makes the databases of the copies.
  await app.page.waitForFunction(
    async (count) => (await indexedDB.databases()).length > count,
    accounts,
    { timeout: 120_000, polling: 500 },
  )
  await app.find('Introduction to Biology')

  const names = Object.values(users)
  return () =>
    time(async () => {
      // The list rotates: Maya is signed in at first, so Oliver comes next, and each run logs out
      // whoever the previous one signed in.
      const [next] = names.splice(0, 1)
      names.push(next)
      await app.page.locator('nav.menu').getByText('Log out', { exact: true }).click()
      await app.page.locator('ion-item', { hasText: next }).click()
      await app.page.getByLabel('Password', { exact: true }).fill('practice')
      await app.press('Enter')
      await course.waitFor()
    })
}

/** Runs in the page. Signing in a hundred people would take minutes. */
async function copyAccount(copies: number) {
  // Has to be declared in here, since only this function's own source reaches the page.
  const result = <T>(request: IDBRequest<T>) =>
    new Promise<T>((resolve) => (request.onsuccess = () => resolve(request.result)))
  const database = await result(indexedDB.open('VariruZududa'))
  const store = database.transaction('sites', 'readwrite').objectStore('sites')
  // The puts must follow this read without another wait, or the transaction would commit before
  // them.
  const [account] = await result(store.getAll())
  for (let copy = 0; copy < copies; copy++) {
    const infos = { ...account.infos, username: `copy${copy}`, fullname: `Student ${copy}` }
    // The new id makes this an added record instead of an overwritten one.
    store.put({ ...account, id: `copy${copy}`, infos, loggedout: 1 })
  }
  // Closing waits for the open transaction, so the puts are still stored.
  database.close()
}

const withAccounts = (accounts: number): Benchmark => ({
  limit: 1.5,
  unit: 'times as long as with 2',
  async measure(bench) {
    const many = await openShared(bench, accounts)
    return compareFigures(many, await openShared(bench, 2))
  },
})

export default {
  'from “Log out” to the next student’s courses, with 30 accounts': withAccounts(30),
  'the same with 100 accounts': withAccounts(100),
} satisfies Benchmarks
