import { createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto'
import { installationKey } from '../db/keys.ts'

/** Prefix of encrypted texts. Texts without it were stored in clear by earlier versions. */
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

/** Returns an empty text for a secret that another installation has encrypted, so that it counts as not set. */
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

/**
 * Encrypts secrets before they are stored, so that a copy of the database does not reveal them. The key is
 * kept outside the database.
 */
export const secretBox = { seal, open }
