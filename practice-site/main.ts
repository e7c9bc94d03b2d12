/*
 * Starts a server with three different sites for trying the application by hand, and prints their
 * addresses.
 */
import { password } from './content/people.ts'
import { PracticeServer } from './http/server.ts'

/**
 * An unset, non-numeric or zero value falls back to 8100.
 */
const port = Number(process.env.PRACTICE_PORT) || 8100

const server = new PracticeServer()
await server.start({ port }).catch(({ code, message }) => {
  const isBusy = code === 'EADDRINUSE'
  console.error(
    isBusy
      ? `Port ${port} is taken, perhaps by a practice site that runs already. PRACTICE_PORT chooses another.`
      : message,
  )
  process.exit(1)
})
/**
 * Opened first, so it also answers addresses that name no site.
 */
const college = server.open('oakfield')
const academy = server.open('harbour', 'academy')
const odd = server.open('oddfield', 'odd')

console.log(`Practice sites: ${server.url}
  ${college.url}  sign in as "student" or "teacher" with the password "${password}"
  ${academy.url}  signs in through a browser
  ${odd.url}  is as odd as a site may be`)
