import { vi } from 'vitest'

/** Makes writes to these stores (by default all) fail, as on a full disk. Records can still be removed. */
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
