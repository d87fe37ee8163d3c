import {
  createHash,
  randomBytes,
  randomInt,
  randomUUID,
  scrypt,
  scryptSync,
  timingSafeEqual,
} from 'node:crypto'
import { promisify } from 'node:util'
import { nowUtc } from '../../core/dates.ts'
import { withoutDirectionMarks } from '../../core/text.ts'

const KEY_BYTES = 64
const COST = { N: 16384, r: 8, p: 1 }

/** The kinds of characters in temporary passwords, without those that look alike. */
const CHARACTERS = ['ABCDEFGHJKLMNPQRSTUVWXYZ', 'abcdefghijkmnpqrstuvwxyz', '23456789', '!@#$%&*']

/** Hashes a password for storage. The result is a new salt, ":" and the derived key, in hexadecimal. */
export function hashPassword(password: string): string {
  if (typeof password !== 'string' || !password) throw new TypeError('Password must be a non-empty string')
  const typed = withoutInvisibleMarks(password)
  const salt = freshSalts.get(typed) ?? randomBytes(16).toString('hex')
  return `${salt}:${deriveKey(typed, salt).toString('hex')}`
}

/** The columns of a user to write with a new password, which also unlocks the account. */
export const passwordColumns = (password: string) => ({
  password_hash: hashPassword(password),
  password_changed_at: nowUtc(),
  failed_login_attempts: 0,
  locked_until: null,
})

/** Passwords pasted from a chat may contain invisible direction marks, which no user can type. */
const withoutInvisibleMarks = (password: string): string => withoutDirectionMarks(password) || password

/** The variants to test, because earlier versions have stored direction marks as part of the password. */
const passwordVariants = (password: string): string[] => [
  ...new Set([password, withoutInvisibleMarks(password)]),
]

/** Tests a password against a stored hash. The key is derived here, unless `withKeys` has already done so. */
export function verifyPassword(password: unknown, stored: unknown): boolean {
  if (typeof password !== 'string' || typeof stored !== 'string' || !password || !stored) return false
  return passwordVariants(password).some((reading) => matchesHash(reading, stored))
}

function matchesHash(password: string, stored: string): boolean {
  const [salt = '', key = '', ...rest] = stored.split(':')
  if (rest.length === 0 && /^[0-9a-f]{128}$/i.test(key))
    return timingSafeEqual(deriveKey(password, salt), Buffer.from(key, 'hex'))
  // Early versions stored plain SHA-256 hashes. They are still accepted, but no longer written.
  return stored === sha256(password)
}

/** Keys that were derived in the background, for work that is about to need them. */
const derived = new Map<string, Buffer>()

/** The salts of passwords that are about to be stored. Their keys are in `derived`. */
const freshSalts = new Map<string, string>()

const deriveInBackground = promisify<string, string, number, typeof COST, Buffer>(scrypt)

/** The salt is used as the stored text, not as the bytes that its hexadecimal digits mean. */
const deriveKey = (password: string, salt: string): Buffer =>
  derived.get(keyOf(password, salt)) ?? scryptSync(password, salt, KEY_BYTES, COST)

const keyOf = (password: string, salt: string): string => `${salt}:${password}`

export interface TurnOptions {
  /** The caller's address or id. Callers take turns, so that one with many attempts delays only himself. */
  from?: string | null | undefined
  /**
   * Throws if the caller is refused regardless of the password. It runs when his turn comes, so that no key is
   * derived in vain.
   */
  assertAllowed?: () => void
}

/**
 * Derives the keys for testing a password against these hashes in the background, then runs `work`. Without a
 * hash it derives a key all the same, so that the response time does not reveal who has an account.
 */
export async function withKeys<T>(
  password: unknown,
  hashes: readonly (string | null | undefined)[],
  work: () => T | Promise<T>,
  turn?: TurnOptions,
): Promise<T> {
  if (typeof password !== 'string' || !password) return work()
  const salts = new Set(hashes.map((hash) => hash?.split(':')[0] ?? ''))
  return withDerived(passwordVariants(password), salts.size > 0 ? [...salts] : [''], work, turn)
}

/** Like `withKeys`, for work that stores a new password. */
export async function withNewHash<T>(
  password: unknown,
  work: () => T | Promise<T>,
  turn?: TurnOptions,
): Promise<T> {
  if (typeof password !== 'string' || !password) return work()
  const salt = randomBytes(16).toString('hex')
  const typed = withoutInvisibleMarks(password)
  const storing = async () => {
    freshSalts.set(typed, salt)
    try {
      return await work()
    } finally {
      freshSalts.delete(typed)
    }
  }
  return withDerived([typed], [salt], storing, turn)
}

async function withDerived<T>(
  passwords: readonly string[],
  salts: readonly string[],
  work: () => T | Promise<T>,
  { from, assertAllowed }: TurnOptions = {},
): Promise<T> {
  const pairs = passwords.flatMap((password) => salts.map((salt) => [password, salt] as const))
  const keys: Buffer[] = []
  for (const one of pairs)
    keys.push(
      await runInTurn(from ?? '', () => {
        assertAllowed?.()
        return deriveInBackground(...one, KEY_BYTES, COST)
      }),
    )
  for (const [i, one] of pairs.entries()) derived.set(keyOf(...one), keys[i] as Buffer)
  try {
    return await work()
  } finally {
    for (const one of pairs) derived.delete(keyOf(...one))
  }
}

/**
 * Keys are derived in the four threads with which Node also reads files. Two of them stay free, so that pages
 * load meanwhile.
 */
const MAX_PARALLEL_DERIVATIONS = 2
let runningDerivations = 0

/**
 * The callers who wait for a derivation, by address or id. Each address or id gets one derivation, then the
 * next has its turn.
 */
const waitingByCaller = new Map<string, (() => void)[]>()

async function runInTurn<T>(from: string, derive: () => Promise<T>): Promise<T> {
  if (runningDerivations < MAX_PARALLEL_DERIVATIONS) runningDerivations++
  else
    await new Promise<void>((go) => {
      const line = waitingByCaller.get(from) ?? []
      line.push(go)
      waitingByCaller.set(from, line)
    })
  try {
    return await derive()
  } finally {
    startNext()
  }
}

function startNext(): void {
  const [first] = waitingByCaller
  if (!first) {
    runningDerivations--
    return
  }
  const [from, line] = first
  waitingByCaller.delete(from)
  line.shift()?.()
  if (line.length > 0) waitingByCaller.set(from, line)
}

export const sha256 = (text: string): string => createHash('sha256').update(text).digest('hex')

export function generateToken(bytes = 32): string {
  return randomBytes(bytes).toString('hex')
}

export function generateId(): string {
  return randomUUID()
}

/** A password to hand over once. It has at least one character of each kind. */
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
