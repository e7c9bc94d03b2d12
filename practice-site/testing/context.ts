/** What the tests' set-up hands to the tests. */
declare module 'vitest' {
  interface ProvidedContext {
    practiceServer: string
  }
}

export {}
