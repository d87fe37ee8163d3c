/** Named, because a browser that keeps nothing may refuse to hand the storage out at all. */
type Storage = 'localStorage' | 'sessionStorage'

/** A record that the browser has kept, or null: what is missing, damaged or out of reach counts as never kept. */
export function readStored<T extends object>(storage: Storage, key: string): T | null {
  try {
    const record = JSON.parse(globalThis[storage].getItem(key) ?? 'null')
    return typeof record === 'object' ? record : null
  } catch {
    return null
  }
}

/** Keeps a record for the next visit. Where there is no room for it, the page goes on without. */
export function writeStored(storage: Storage, key: string, record: object): void {
  try {
    globalThis[storage].setItem(key, JSON.stringify(record))
  } catch {
    // The next visit starts with the defaults.
  }
}
