import { createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto'
import { installationKey } from '../db/keys.ts'

/** Tells sealed texts from those that were stored before there was a seal. */
const MARK = 'sealed:1:'
const CIPHER = 'aes-256-gcm'
const START_BYTES = 12
const TAG_BYTES = 16

const key = (): Buffer => createHash('sha256').update(installationKey('secrets')).digest()

function seal(text: string): string {
  if (!text) return ''
  const start = randomBytes(START_BYTES)
  const cipher = createCipheriv(CIPHER, key(), start)
  const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
  return MARK + Buffer.concat([start, cipher.getAuthTag(), sealed]).toString('base64')
}

/** What another installation has sealed cannot be opened here, and counts as not set. */
function open(stored: string): string {
  if (!stored.startsWith(MARK)) return stored
  try {
    const bytes = Buffer.from(stored.slice(MARK.length), 'base64')
    const decipher = createDecipheriv(CIPHER, key(), bytes.subarray(0, START_BYTES), {
      authTagLength: TAG_BYTES,
    })
    decipher.setAuthTag(bytes.subarray(START_BYTES, START_BYTES + TAG_BYTES))
    return (
      decipher.update(bytes.subarray(START_BYTES + TAG_BYTES), undefined, 'utf8') + decipher.final('utf8')
    )
  } catch {
    return ''
  }
}

/** Keeps secrets in the database without showing them to whoever gets a copy of it: the key lies elsewhere. */
export const secretBox = { seal, open }
