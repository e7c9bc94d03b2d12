import type { TestProject } from 'vitest/node'
import { PracticeServer } from '../http/server.ts'
import type {} from './context.ts'

/** One server for all tests; each test file opens a site of its own on it. */
export default async function setup(project: TestProject) {
  const server = new PracticeServer()
  await server.start()
  server.open('oakfield')
  project.provide('practiceServer', server.url)
  return () => server.close()
}
