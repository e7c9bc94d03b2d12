import { openDB } from 'idb'
import type { Services } from '@/kernel/services'

/** A string encrypted with this device's key. */
export interface Secret {
  iv: Uint8Array<ArrayBuffer>
  text: ArrayBuffer
}

const algorithm = 'AES-GCM'

/** A database of its own, so that a copy of the application database holds no key. */
const keyDatabase = 'VariruZududaKeys'
const keyStore = 'keys'

/**
 * Encrypts strings at rest. On the desktop the main process holds the key; in a plain browser it is a
 * non-extractable CryptoKey.
 */
export class Secrets {
  #key: Promise<CryptoKey> | undefined

  constructor(private readonly qx: Services) {}

  async protect(text: string): Promise<Secret> {
    const iv = crypto.getRandomValues(new Uint8Array(12))
    const bytes = new TextEncoder().encode(text)
    return {
      iv,
      text: await crypto.subtle.encrypt({ name: algorithm, iv }, await this.#get(), bytes),
    }
  }

  /** Values that older versions stored in plain text are returned as they are. */
  async read(secret: Secret | string): Promise<string> {
    if (typeof secret === 'string') return secret
    const { iv, text } = secret
    const bytes = await crypto.subtle.decrypt({ name: algorithm, iv }, await this.#get(), text)
    return new TextDecoder().decode(bytes)
  }

  /** An HMAC under this device's key: unlike a plain hash, it is of no use for guessing the text. */
  async fingerprint(text: string): Promise<string> {
    // The HMAC key is derived from the AES key, which cannot be exported. The fixed nonce only ever
    // encrypts this one message, and the result is never stored.
    const cipher = { name: algorithm, iv: new Uint8Array(12) }
    const derived = await crypto.subtle.encrypt(cipher, await this.#get(), new Uint8Array(32))
    const hmac = { name: 'HMAC', hash: 'SHA-256' }
    const key = await crypto.subtle.importKey('raw', derived, hmac, false, ['sign'])
    const signature = await crypto.subtle.sign(hmac, key, new TextEncoder().encode(text))
    return btoa(String.fromCharCode(...new Uint8Array(signature)))
  }

  #get(): Promise<CryptoKey> {
    this.#key ??= this.qx.$qxHost.isAvailable ? this.#askHost() : findKey()
    this.#key.catch(() => (this.#key = undefined))
    return this.#key
  }

  async #askHost(): Promise<CryptoKey> {
    const key = await this.qx.$qxHost.call('secretKey')
    const bytes = Uint8Array.from(atob(key), (character) => character.charCodeAt(0))
    return crypto.subtle.importKey('raw', bytes, algorithm, false, ['encrypt', 'decrypt'])
  }
}

/** This browser's key. Windows that start together agree on the first one stored. */
async function findKey(): Promise<CryptoKey> {
  const made = await crypto.subtle.generateKey({ name: algorithm, length: 256 }, false, [
    'encrypt',
    'decrypt',
  ])
  const database = await openDB(keyDatabase, 1, {
    upgrade: (database) => void database.createObjectStore(keyStore),
  })
  try {
    const transaction = database.transaction(keyStore, 'readwrite')
    const stored = (await transaction.store.get(keyStore)) as CryptoKey | undefined
    if (!stored) await transaction.store.put(made, keyStore)
    await transaction.done
    return stored ?? made
  } finally {
    database.close()
  }
}
