/*
 * Measures how long a discussion of 500 posts takes to show its first texts, relative to one of
 * 20, with a limit of twice the time. Both discussions are put into the site's state before
 * signing in, and each is opened once before the comparison.
 */
import { compareFigures, type Benchmarks } from '#bench'

export default {
  'the first posts of a discussion of 500': {
    limit: 2,
    unit: 'times a discussion of 20',
    async measure(bench) {
      const app = await bench.openApp(400)

      function addDiscussion(id: number, size: number) {
        // Spaces the ids by 1000, so that discussions of up to 1000 posts share none.
        const first = id * 1000
        // The first post has parent 0. Posts 1 and 2 answer it, posts 3 to 5 answer post 1, and so
        // on.
        const posts = Array.from({ length: size }, (_, index) => ({
          id: first + index,
          parent: index && first + Math.floor(index / 3),
          userid: 101 + (index % 100),
          created: 1_700_000_000 + index * 60,
          subject: 'Re: Would you have signed?',
          message: `<p>${'I would have, for <b>one</b> reason. '.repeat(8)}</p>`,
        }))
        app.site.state.discussions.push({ id, forumid: 5, groupid: -1, posts, readUntil: {} })
      }

      /** Milliseconds from the change of address to the frame after the one that has five texts. */
      async function open(id: number): Promise<number> {
        const time = await app.page.evaluate<number>(`(async () => {
          const frame = () => new Promise(requestAnimationFrame)
          const start = performance.now()
          location.hash = '/site/mod_forum-discussion?discussionid=${id}&cid=3&forumid=5&cmid=212'
          while (document.querySelectorAll('.qxa-forum-post p > b').length < 5) await frame()
          await frame()
          return performance.now() - start
        })()`)
        await app.back()
        // Posts left on the page would end the next measurement at once.
        await app.page.locator('.qxa-forum-post').first().waitFor({ state: 'detached' })
        return time
      }

      addDiscussion(900, 20)
      addDiscussion(901, 500)
      await app.signIn()
      await open(900)
      await open(901)
      return compareFigures(
        () => open(901),
        () => open(900),
      )
    },
  },
} satisfies Benchmarks
