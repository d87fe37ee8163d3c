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
import { withoutMarks } from '../../core/text.ts'

const KEY_BYTES = 64
const COST = { N: 16384, r: 8, p: 1 }

/** The kinds of characters of a temporary password, without those that look alike. */
const CHARACTERS = ['ABCDEFGHJKLMNPQRSTUVWXYZ', 'abcdefghijkmnpqrstuvwxyz', '23456789', '!@#$%&*']

/** The form in which a password is stored: a fresh salt, ":" and the key derived with it, in hexadecimal. */
export function hashPassword(password: string): string {
  if (typeof password !== 'string' || !password) throw new TypeError('Password must be a non-empty string')
  const typed = asTyped(password)
  const salt = freshSalts.get(typed) ?? randomBytes(16).toString('hex')
  return `${salt}:${deriveKey(typed, salt).toString('hex')}`
}

/** Passwords are handed over by chat as well. Nobody can type the marks that come along from there. */
const asTyped = (password: string): string => withoutMarks(password) || password

/** Those that are tried for a password: earlier versions have stored the marks with it. */
const readings = (password: string): string[] => [...new Set([password, asTyped(password)])]

/** Whether a password belongs to a stored hash. Its key is derived here, unless `withKeys` has done so already. */
export function verifyPassword(password: unknown, stored: unknown): boolean {
  if (typeof password !== 'string' || typeof stored !== 'string' || !password || !stored) return false
  return readings(password).some((reading) => isOf(reading, stored))
}

function isOf(password: string, stored: string): boolean {
  const [salt = '', key = '', ...rest] = stored.split(':')
  if (rest.length === 0 && /^[0-9a-f]{128}$/i.test(key))
    return timingSafeEqual(deriveKey(password, salt), Buffer.from(key, 'hex'))
  // Hashes of early versions; they are read, never written.
  return stored === sha256(password)
}

/** Keys that were derived beside the main thread, for work that is about to ask for them. */
const derived = new Map<string, Buffer>()

/** The salts of passwords that are about to be stored, their keys among those above. */
const freshSalts = new Map<string, string>()

const deriveBeside = promisify<string, string, number, typeof COST, Buffer>(scrypt)

/** The salt counts as the text that is stored, not as the bytes that it spells. */
const deriveKey = (password: string, salt: string): Buffer =>
  derived.get(keyOf(password, salt)) ?? scryptSync(password, salt, KEY_BYTES, COST)

const keyOf = (password: string, salt: string): string => `${salt}:${password}`

/** Who wants to have keys derived. */
export interface Asker {
  /** His address or his id. Whoever asks without end waits for himself alone. */
  from?: string | null | undefined
  /** Throws what he is told whatever the password is. It is asked when his turn comes, so that no key is derived in vain. */
  assertAllowed?: () => void
}

/**
 * Derives what `verifyPassword` needs for these hashes while the server answers others, then does the work. Where
 * there is no hash a key is derived all the same: how long it takes must not tell who exists.
 */
export async function withKeys<T>(
  password: unknown,
  hashes: readonly (string | null | undefined)[],
  work: () => T | Promise<T>,
  asker?: Asker,
): Promise<T> {
  if (typeof password !== 'string' || !password) return work()
  const salts = new Set(hashes.map((hash) => hash?.split(':')[0] ?? ''))
  return withDerived(readings(password), salts.size > 0 ? [...salts] : [''], work, asker)
}

/** The same for work that is going to store a password. */
export async function withNewHash<T>(
  password: unknown,
  work: () => T | Promise<T>,
  asker?: Asker,
): Promise<T> {
  if (typeof password !== 'string' || !password) return work()
  const salt = randomBytes(16).toString('hex')
  const typed = asTyped(password)
  const storing = async () => {
    freshSalts.set(typed, salt)
    try {
      return await work()
    } finally {
      freshSalts.delete(typed)
    }
  }
  return withDerived([typed], [salt], storing, asker)
}

async function withDerived<T>(
  passwords: readonly string[],
  salts: readonly string[],
  work: () => T | Promise<T>,
  { from, assertAllowed }: Asker = {},
): Promise<T> {
  const wanted = passwords.flatMap((password) => salts.map((salt) => [password, salt] as const))
  const keys: Buffer[] = []
  for (const one of wanted)
    keys.push(
      await inTurn(from ?? '', () => {
        assertAllowed?.()
        return deriveBeside(...one, KEY_BYTES, COST)
      }),
    )
  for (const [i, one] of wanted.entries()) derived.set(keyOf(...one), keys[i] as Buffer)
  try {
    return await work()
  } finally {
    for (const one of wanted) derived.delete(keyOf(...one))
  }
}

/** Keys are derived in the four threads that also read files: the others stay free for whoever opens a page. */
const MOST_AT_ONCE = 2
let underWay = 0

/** Who waits for his turn, by where he comes from. Each place has one after the other. */
const lines = new Map<string, (() => void)[]>()

async function inTurn<T>(from: string, derive: () => Promise<T>): Promise<T> {
  if (underWay < MOST_AT_ONCE) underWay++
  else
    await new Promise<void>((go) => {
      const line = lines.get(from) ?? []
      line.push(go)
      lines.set(from, line)
    })
  try {
    return await derive()
  } finally {
    letNextIn()
  }
}

function letNextIn(): void {
  const [first] = lines
  if (!first) {
    underWay--
    return
  }
  const [from, line] = first
  lines.delete(from)
  line.shift()?.()
  if (line.length > 0) lines.set(from, line)
}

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
