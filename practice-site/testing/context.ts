/** What the global setup provides to the tests. */
declare module 'vitest' {
  interface ProvidedContext {
    practiceServer: string
  }
}

export {}
