/*
 * Builds the lint configuration from the presets of typescript-eslint and the Vue plugin, followed
 * by the project's own blocks. The selector lists declared first are mapped to entries of selector
 * and message, which the blocks spread into `no-restricted-syntax`. Which entries a file gets
 * depends on its path: the bans grow from ignored failures, through clock reads, to decisions
 * based on ignored failures in sync and player code. Tests are exempt from these bans and from the
 * import boundaries.
 */
import globals from 'globals'
import tseslint from 'typescript-eslint'
import vue from 'eslint-plugin-vue'
import { importBoundaries } from './build-tools/import-boundaries.js'

/** Ionic components for which the application has a native control or a component of its own. */
const replacedByTheKit = [
  'ActionSheet',
  'Alert',
  'Button',
  'Card',
  'Checkbox',
  'Fab',
  'Input',
  'ItemDivider',
  'ItemGroup',
  'Modal',
  'Popover',
  'Radio',
  'Searchbar',
  'Segment',
  'Select',
  'Textarea',
  'Toggle',
]

/**
 * The first selector finds a `catch` block without statements, the second an empty function passed
 * straight to `.catch()`. A comment is not a statement, so a block that holds nothing else is
 * still reported. `.catch(ignore('…'))` passes, because its argument is a call and not a function.
 */
const emptyCatches = [
  'CatchClause > BlockStatement[body.length=0]',
  "CallExpression[callee.property.name='catch'] > :function[body.body.length=0]",
].map((selector) => ({
  selector,
  message: "Log a failure that is ignored on purpose: `.catch(ignore('log the view'))`.",
}))

/** The device's clock may be wrong, and be set at any moment. */
const unnamedClocks = [
  "CallExpression[callee.object.name='Date'][callee.property.name='now']",
  "NewExpression[callee.name='Date'][arguments.length=0]",
  "CallExpression[callee.name='dayjs'][arguments.length=0]",
  "ImportSpecifier[imported.name='timestamp']",
].map((selector) => ({
  selector,
  message:
    "Say whose clock counts: `siteTime` for whatever meets a site's times, `performance.now()` for durations, `deviceTime` for the age of what the device has stored.",
}))

/** What nobody could read says nothing about the user's work. */
const decisionsByIgnored = [
  ":not(ExpressionStatement, ArrayExpression) > AwaitExpression > CallExpression[callee.property.name='catch'][arguments.0.callee.name='ignore']",
  "VariableDeclarator > CallExpression[callee.property.name='catch'][arguments.0.callee.name='ignore']",
].map((selector) => ({
  selector,
  message:
    'The result of an ignored failure must not decide about work: let it reject, or use `lookUp`. If it only names or shows something, say so with `forDisplay`.',
}))

/**
 * Order matters here: when several blocks match a file and set the same rule, the last one
 * replaces the options of the earlier ones instead of adding to them. That is why each
 * `no-restricted-syntax` block spreads the shorter lists again. `src/core/sync.ts`, for example,
 * matches three of them and keeps the last, with all three lists; without the repeated spreads it
 * would lose the checks on empty catches and clocks. `local/import-boundaries` has a block of its
 * own and so adds to whatever else applies.
 */
export default tseslint.config(
  { ignores: ['dist'] },
  tseslint.configs.recommended,
  vue.configs['flat/recommended'],
  {
    files: ['**/*.vue'],
    languageOptions: { parserOptions: { parser: tseslint.parser } },
  },
  {
    rules: {
      eqeqeq: 'error',
      'vue/multi-word-component-names': 'off',
      'vue/no-v-html': 'error',
      // The compiler lets a directive pass that was never imported.
      'vue/no-undef-directives': 'error',
      'vue/no-restricted-syntax': [
        'error',
        {
          selector:
            "VElement[rawName='IonIcon'] > VStartTag:not(:has(VIdentifier[name=/^aria-(hidden|label)$/]))",
          message:
            'An icon beside a text is aria-hidden; one that says something has an aria-label.',
        },
      ],
      'vue/no-restricted-html-elements': [
        'error',
        {
          element: replacedByTheKit.map((name) => `Ion${name}`),
          message: 'Use the kit instead: see the top of src/theme/theme.css.',
        },
      ],
      'vue/one-component-per-file': 'off',
      // Ionic's components take native slots.
      'vue/no-deprecated-slot-attribute': 'off',
      // Prettier decides about the look of the markup.
      'vue/max-attributes-per-line': 'off',
      'vue/singleline-html-element-content-newline': 'off',
      'vue/html-self-closing': 'off',
      'vue/html-indent': 'off',
      'vue/html-closing-bracket-newline': 'off',
      'vue/first-attribute-linebreak': 'off',
      'vue/require-default-prop': 'off',
      '@typescript-eslint/no-unused-vars': ['error', { argsIgnorePattern: '^_' }],
    },
  },
  {
    // The compiler does not look at these.
    files: ['**/*.{js,mjs}'],
    languageOptions: { globals: { ...globals.browser, ...globals.node } },
    rules: { 'no-undef': 'error' },
  },
  {
    files: ['{src,desktop}/**'],
    ignores: ['**/*.test.ts'],
    rules: { 'no-restricted-syntax': ['error', ...emptyCatches] },
  },
  {
    files: ['src/{kernel,core,addons}/**'],
    ignores: ['**/*.test.ts', '**/{tour,bench,soak,testing}.ts', 'src/core/util/times.ts'],
    rules: { 'no-restricted-syntax': ['error', ...emptyCatches, ...unnamedClocks] },
  },
  {
    files: ['src/**/{sync,player}/**', 'src/**/sync.ts'],
    ignores: ['**/*.test.ts'],
    rules: {
      'no-restricted-syntax': ['error', ...emptyCatches, ...unnamedClocks, ...decisionsByIgnored],
    },
  },
  {
    files: ['src/{kernel,core,addons}/**'],
    ignores: ['**/*.test.ts'],
    plugins: { local: { rules: { 'import-boundaries': importBoundaries } } },
    rules: { 'local/import-boundaries': 'error' },
  },
)
