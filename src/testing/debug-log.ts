import { beforeEach } from 'vitest'

/* A test logs hundreds of debug lines, which are costly to forward. Only a failed test prints them. */

const { debug } = console
const lines: unknown[][] = []
console.debug = (...line) => void lines.push(line)

beforeEach(({ onTestFailed }) => {
  lines.length = 0
  onTestFailed(() => lines.forEach((line) => debug(...line)))
})
