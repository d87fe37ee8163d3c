/** What the maker's central server orders a company's workstations to do, as both of them read it. */

/** The members that every order has. */
interface Order {
  algorithm: 'Ed25519'
  companyId: string
  companyName: string
  /** When it was signed, ISO 8601. */
  issuedAt: string
  nonce: string
}

/** Gives a user a new password, which only workstations of the company can read. */
export interface PasswordResetClaims extends Order {
  action: 'RESET_COMPANY_USER_PASSWORD'
  commandId: string
  /** The JSON text of an `EncryptedPayload`. */
  encryptedPayload: string
  expiresAt: string
  keyDerivationSalt: string
  targetUserEmail: string | null
  targetUserId: string
  targetUsername: string
}

/** Takes the data of a deleted company from its workstations. */
export interface WipeOrder extends Order {
  action: 'WIPE_LOCAL_COMPANY_DATA'
  /** The only workstation that it is meant for; null means all of them. */
  deviceFingerprint: string | null
  tombstoneId: string
  wipeLocalData: boolean
}

/** A sealed text, each part in hexadecimal. */
export interface EncryptedPayload {
  iv: string
  authTag: string
  ciphertext: string
}

/** What keeps a text from being a temporary password. Arabic digits count as letters here. */
export function temporaryPasswordFault(password: string): 'SHORT' | 'ONE_KIND' | undefined {
  if (password.length < 8) return 'SHORT'
  return /[a-z\u0600-\u06FF]/i.test(password) && /[0-9]/.test(password) ? undefined : 'ONE_KIND'
}

/** The text of a failure as it may leave a workstation: without the words that stand beside secrets. */
export function maskSecrets(text: string, longest: number): string {
  return text.replace(/password|hash|token|salt|key/gi, '***').slice(0, longest)
}
