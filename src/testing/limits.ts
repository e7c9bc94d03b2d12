/**
 * Milliseconds for which a test waits for something. Less than the 30 s after which the application gives up a
 * request without an answer: tests hold requests to show that a screen does not wait for them.
 */
export const waitLimit = 25_000
