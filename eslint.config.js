import globals from 'globals'
import tseslint from 'typescript-eslint'
import vue from 'eslint-plugin-vue'

/** Add-ons stand on the core's features, these on the core, and the core on the kernel. */
const layers = [
  { files: 'src/kernel/**', above: '^@/(addons|core)/' },
  { files: 'src/core/**', above: '^@/addons/|^(@/core|[./]+)/components/' },
  { files: 'src/addons/**', above: '^@/addons/' },
]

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
      'vue/no-restricted-syntax': [
        'error',
        {
          selector:
            "VElement[rawName='IonIcon'] > VStartTag:not(:has(VIdentifier[name=/^aria-(hidden|label)$/]))",
          message:
            'An icon beside a text is aria-hidden; one that says something has an aria-label.',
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
  layers.map(({ files, above }) => ({
    files: [files],
    ignores: ['**/*.test.ts'],
    rules: {
      'no-restricted-imports': [
        'error',
        {
          patterns: [
            {
              regex: above,
              message: 'Imports run downwards only. Ask for a service, or move what both need.',
            },
          ],
        },
      ],
    },
  })),
)
