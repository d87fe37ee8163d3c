/** A name instead of the object, because browsers that block storage throw on access. */
type Storage = 'localStorage' | 'sessionStorage'

/** Reads a stored record. Returns null if it is missing or damaged, or if storage is blocked. */
export function readStored<T extends object>(storage: Storage, key: string): T | null {
  try {
    const record = JSON.parse(globalThis[storage].getItem(key) ?? 'null')
    return typeof record === 'object' ? record : null
  } catch {
    return null
  }
}

/** Stores a record. If storage is full or blocked, the page works without it. */
export function writeStored(storage: Storage, key: string, record: object): void {
  try {
    globalThis[storage].setItem(key, JSON.stringify(record))
  } catch {
    // The next visit starts with the defaults.
  }
}
