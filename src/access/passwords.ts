import { createHash, randomBytes, randomInt, randomUUID, scryptSync, timingSafeEqual } from 'node:crypto'

const KEY_BYTES = 64
const COST = { N: 16384, r: 8, p: 1 }

/** The kinds of characters of a temporary password, without those that look alike. */
const CHARACTERS = ['ABCDEFGHJKLMNPQRSTUVWXYZ', 'abcdefghijkmnpqrstuvwxyz', '23456789', '!@#$%&*']

/** The form in which a password is stored: a fresh salt, ":" and the key derived with it, in hexadecimal. */
export function hashPassword(password: string): string {
  if (typeof password !== 'string' || !password) throw new TypeError('Password must be a non-empty string')
  const salt = randomBytes(16).toString('hex')
  return `${salt}:${deriveKey(password, salt).toString('hex')}`
}

/** Whether a password belongs to a stored hash. It derives a key, which holds up the server for some 40 ms. */
export function verifyPassword(password: unknown, stored: unknown): boolean {
  if (typeof password !== 'string' || typeof stored !== 'string' || !password || !stored) return false
  const [salt = '', key = '', ...rest] = stored.split(':')
  if (rest.length === 0 && /^[0-9a-f]{128}$/i.test(key))
    return timingSafeEqual(deriveKey(password, salt), Buffer.from(key, 'hex'))
  // Hashes of early versions; they are read, never written.
  return stored === sha256(password)
}

/** The salt counts as the text that is stored, not as the bytes that it spells. */
const deriveKey = (password: string, salt: string): Buffer => scryptSync(password, salt, KEY_BYTES, COST)

export const sha256 = (text: string): string => createHash('sha256').update(text).digest('hex')

export function generateToken(bytes = 32): string {
  return randomBytes(bytes).toString('hex')
}

export function generateId(): string {
  return randomUUID()
}

/** A password to hand over once, with at least one character of each kind. */
export function generateSecureTemporaryPassword(length = 12): string {
  const password = CHARACTERS.map(pick)
  while (password.length < length) password.push(pick(CHARACTERS.join('')))
  for (let i = password.length - 1; i > 0; i--) {
    const j = randomInt(i + 1)
    const swapped = password[i] as string
    password[i] = password[j] as string
    password[j] = swapped
  }
  return password.join('')
}

const pick = (characters: string): string => characters.charAt(randomInt(characters.length))
