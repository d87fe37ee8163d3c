/*
 * Commands that the vendor's central server signs (`src/platform/commands`) and a company's workstations
 * execute (`app/services/commands`). Both sides share these types.
 */

interface SignedCommand {
  algorithm: 'Ed25519'
  companyId: string
  companyName: string
  /** The time of signing, in ISO 8601. */
  issuedAt: string
  nonce: string
}

/** Sets a new password for a user. It is encrypted so that only workstations of the company can read it. */
export interface PasswordResetClaims extends SignedCommand {
  action: 'RESET_COMPANY_USER_PASSWORD'
  commandId: string
  /** An `EncryptedPayload` as JSON text. */
  encryptedPayload: string
  expiresAt: string
  keyDerivationSalt: string
  targetUserEmail: string | null
  targetUserId: string
  targetUsername: string
}

/** Deletes the data of a deleted company from its workstations. */
export interface WipeOrder extends SignedCommand {
  action: 'WIPE_LOCAL_COMPANY_DATA'
  /** Limits the command to one workstation; null means all of them. */
  deviceFingerprint: string | null
  tombstoneId: string
  wipeLocalData: boolean
}

/** An encrypted text. Each part is hexadecimal. */
export interface EncryptedPayload {
  iv: string
  authTag: string
  ciphertext: string
}

/**
 * Why a text is no valid temporary password: it is too short, or lacks letters or digits. Arabic digits count
 * as letters here.
 */
export function temporaryPasswordFault(password: string): 'SHORT' | 'ONE_KIND' | undefined {
  if (password.length < 8) return 'SHORT'
  return /[a-z\u0600-\u06FF]/i.test(password) && /[0-9]/.test(password) ? undefined : 'ONE_KIND'
}

/** Masks the words that often stand next to secrets, so that an error message may leave the workstation. */
export function maskSecrets(text: string, maxLength: number): string {
  return text.replace(/password|hash|token|salt|key/gi, '***').slice(0, maxLength)
}
