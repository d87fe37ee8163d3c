import { createCipheriv, createDecipheriv, hkdfSync, randomBytes } from 'node:crypto'
import type { EncryptedPayload, PasswordResetClaims } from '../../../core/commands/commands.ts'

/** Bytes encrypted with AES-256-GCM and a random initialization vector. */
export interface Sealed {
  iv: Buffer
  authTag: Buffer
  ciphertext: Buffer
}

const CIPHER = 'aes-256-gcm'
const TAG_BYTES = 16

export function seal(content: Uint8Array, key: Uint8Array): Sealed {
  const iv = randomBytes(12)
  const cipher = createCipheriv(CIPHER, key, iv)
  const ciphertext = Buffer.concat([cipher.update(content), cipher.final()])
  return { iv, authTag: cipher.getAuthTag(), ciphertext }
}

/** Throws if the key is wrong or if a byte has changed. */
export function unseal({ iv, authTag, ciphertext }: Sealed, key: Uint8Array): Buffer {
  const decipher = createDecipheriv(CIPHER, key, iv, { authTagLength: TAG_BYTES })
  decipher.setAuthTag(authTag)
  return Buffer.concat([decipher.update(ciphertext), decipher.final()])
}

/**
 * The key of each command is derived from these fields, so its password cannot be decrypted for another user,
 * company or command.
 */
type Purpose = Pick<PasswordResetClaims, 'keyDerivationSalt' | 'companyId' | 'targetUserId' | 'commandId'>

const LABEL = 'COMPANY_USER_RESET_ORDER:'

function deriveKey(
  secret: string,
  { keyDerivationSalt, companyId, targetUserId, commandId }: Purpose,
): Buffer {
  const info = `${LABEL}${companyId}:${targetUserId}:${commandId}`
  return Buffer.from(hkdfSync('sha256', secret, Buffer.from(keyDerivationSalt, 'hex'), info, 32))
}

/** Encrypts a password for its command. Only the holder of the company's secret can read it. */
export function sealPassword(password: string, secret: string, purpose: Purpose): string {
  const { iv, authTag, ciphertext } = seal(Buffer.from(password), deriveKey(secret, purpose))
  const payload: EncryptedPayload = {
    iv: iv.toString('hex'),
    authTag: authTag.toString('hex'),
    ciphertext: ciphertext.toString('hex'),
  }
  return JSON.stringify(payload)
}

export function openPassword(payload: string | EncryptedPayload, secret: string, purpose: Purpose): string {
  const parts: EncryptedPayload = typeof payload === 'string' ? JSON.parse(payload) : payload
  const bytes = (part: keyof EncryptedPayload) => Buffer.from(parts[part], 'hex')
  const sealed = { iv: bytes('iv'), authTag: bytes('authTag'), ciphertext: bytes('ciphertext') }
  return unseal(sealed, deriveKey(secret, purpose)).toString()
}
