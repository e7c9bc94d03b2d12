import { toRaw } from 'vue'
import type { Services } from '@/kernel/services'

type Files = unknown[]

/** The files that the user has attached to an item while its editing screen is open. */
export class FileSession {
  readonly #lists = new Map<string, Files>()

  constructor(private readonly qx: Services) {}

  /** The shared array itself, not a copy. */
  getFiles<T>(component: string, id: string | number, siteId?: string): T[] {
    return (this.#lists.get(this.#key(component, id, siteId)) ?? []) as T[]
  }

  setFiles(component: string, id: string | number, newFiles: Files, siteId?: string) {
    this.#lists.set(this.#key(component, id, siteId), newFiles)
  }

  addFile(component: string, id: string | number, file: unknown, siteId?: string) {
    const files = this.getFiles(component, id, siteId)
    files.push(file)
    this.setFiles(component, id, files, siteId)
  }

  removeFile(component: string, id: string | number, file: unknown, siteId?: string) {
    const files = this.getFiles(component, id, siteId)
    const index = files.findIndex((entry) => toRaw(entry) === toRaw(file))
    this.removeFileByIndex(component, id, index, siteId)
  }

  removeFileByIndex(component: string, id: string | number, index: number, siteId?: string) {
    if (index >= 0) this.getFiles(component, id, siteId).splice(index, 1)
  }

  /** Replaces the array, so a caller that holds the old one keeps its files. */
  clearFiles(component: string, id: string | number, siteId?: string) {
    const key = this.#key(component, id, siteId)
    if (this.#lists.has(key)) this.#lists.set(key, [])
  }

  #key(component: string, id: string | number, siteId = this.qx.$qxSite.getId()): string {
    return JSON.stringify([siteId, component, String(id)])
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxFileSession: FileSession
  }
}
