/*
 * Runs the import rule through ESLint's `Linter` on one-line sources and compares the messages.
 * The files need not exist, because the rule judges paths alone. One table holds imports that must
 * be refused, the other their permitted neighbours.
 */
import { Linter } from 'eslint'
import tseslint from 'typescript-eslint'
import { expect, test } from 'vitest'
import { importBoundaries } from './import-boundaries.js'

const config = {
  files: ['**/*.ts'],
  languageOptions: { parser: tseslint.parser },
  plugins: { local: { rules: { imports: importBoundaries } } },
  rules: { 'local/imports': 'error' },
} as Linter.Config

/**
 * The rule makes the file name relative to the working directory, so the path has to start there
 * for `src/` to come first.
 */
const lint = (file: string, code: string) =>
  new Linter().verify(code, config, `${process.cwd()}/src/${file}`).map(({ message }) => message)

// Each pattern is a word from one message, which tells the checks apart. The type import in
// `core/sites/site.ts` is refused too, since layers are compared before types are exempted.
test.each([
  ['kernel/job.ts', "import { a } from '../core/util/urls'", /downwards/],
  ['core/util/html.ts', "import { a } from '../text/markup'", /downwards/],
  ['core/util/html.ts', "import type { Services } from '@/kernel/services'", /pure/],
  ['core/sites/site.ts', "import type { A } from '../components/user/wire'", /downwards/],
  ['addons/notes/index.ts', "import { a } from '../messages/messages'", /only types/],
  ['addons/mod/forum/index.ts', "import('../quiz/screens/index.vue')", /only types/],
  ['addons/mod/forum/index.ts', "export * from '@/addons/mod/quiz'", /only types/],
  ['addons/notes/index.ts', "import { user } from '@/core/components/user'", /private/],
  ['addons/notes/index.ts', "import tour from './tour'", /bundle/],
])('%s may not: %s', (file, code, message) => {
  // Exactly one message may come back, so a sample that fails to parse cannot pass.
  expect(lint(file, code)).toEqual([expect.stringMatching(message)])
})

test.each([
  ['addons/notes/index.ts', "import type { A } from '../messages/wire'"],
  ['addons/mod/quiz/accessrules/password.ts', "import { a } from '../constants'"],
  ['addons/messageoutput/airnotifier/index.ts', "import { a } from '../delegate'"],
  ['addons/notes/index.ts', "import A from '@/core/components/user/ui/QxUserLink.vue'"],
  ['core/components/course/links.ts', "import { Base } from '../contentlinks/handler'"],
  ['core/util/times.ts', "import { a } from '@/core/constants'"],
  ['addons/notes/bench.ts', "import { a } from './tour'"],
])('%s may: %s', (file, code) => {
  expect(lint(file, code)).toEqual([])
})
