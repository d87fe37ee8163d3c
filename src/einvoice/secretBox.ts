import { createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto'
import { installationKey } from '../db/keys.ts'

/** Prefix of encrypted texts. Texts without it were stored in clear by earlier versions. */
const SEALED_PREFIX = 'sealed:1:'
const CIPHER = 'aes-256-gcm'
const IV_BYTES = 12
const TAG_BYTES = 16

const key = (): Buffer => createHash('sha256').update(installationKey('secrets')).digest()

function seal(text: string): string {
  if (!text) return ''
  const iv = randomBytes(IV_BYTES)
  const cipher = createCipheriv(CIPHER, key(), iv)
  const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
  return SEALED_PREFIX + Buffer.concat([iv, cipher.getAuthTag(), sealed]).toString('base64')
}

/** Returns an empty text for a secret that another installation has encrypted, so that it counts as not set. */
function open(stored: string): string {
  if (!stored.startsWith(SEALED_PREFIX)) return stored
  try {
    const bytes = Buffer.from(stored.slice(SEALED_PREFIX.length), 'base64')
    const decipher = createDecipheriv(CIPHER, key(), bytes.subarray(0, IV_BYTES), {
      authTagLength: TAG_BYTES,
    })
    decipher.setAuthTag(bytes.subarray(IV_BYTES, IV_BYTES + TAG_BYTES))
    return decipher.update(bytes.subarray(IV_BYTES + TAG_BYTES), undefined, 'utf8') + decipher.final('utf8')
  } catch {
    return ''
  }
}

/**
 * Encrypts secrets before they are stored, so that a copy of the database does not reveal them. The key is
 * kept outside the database.
 */
export const secretBox = { seal, open }
