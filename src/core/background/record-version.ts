import { md5 } from 'js-md5'
import type { DBHandle } from '@/core/database'

export interface RecordPlace {
  store: string
  key: unknown
}

/** A digest of a record, by which a later change of the record is noticed. */
export interface RecordVersion extends RecordPlace {
  digest: string
}

export async function readVersion(
  database: DBHandle,
  { store, key }: RecordPlace,
): Promise<RecordVersion> {
  const record = await database.find<object>(store, key)
  return { store, key, digest: record ? md5(JSON.stringify(record)) : '' }
}
