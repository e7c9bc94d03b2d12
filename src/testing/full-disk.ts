import { vi } from 'vitest'

/** Lets no record be written, as on a full disk, to these stores or to any. What is there can be removed. */
export function fillDisk(...stores: string[]) {
  const { put } = IDBObjectStore.prototype
  vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(function (
    this: IDBObjectStore,
    ...record
  ) {
    if (!stores.length || stores.includes(this.name)) {
      throw new DOMException('The disk is full.', 'QuotaExceededError')
    }
    return put.apply(this, record)
  })
}
