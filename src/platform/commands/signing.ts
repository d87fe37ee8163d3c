import { createHmac, type KeyObject, sign, timingSafeEqual, verify } from 'node:crypto'
import { canonicalJson } from '../../../core/commands/canonicalJson.ts'

export type Claims = Readonly<Record<string, unknown>>

export type Verified = { valid: true; claims: Claims } | { valid: false; error: string }

const SIGNATURE_BYTES = 64

/** Returns the Base64 of the claims, a dot, and the Base64 of the signature over them. */
export function signCommand(claims: object, privateKey: KeyObject): string {
  const text = Buffer.from(canonicalJson(claims))
  return `${text.toString('base64')}.${sign(null, text, privateKey).toString('base64')}`
}

/** Returns the claims if the signature belongs to this key, or else the reason why it does not. */
export function verifyCommand(token: unknown, publicKey: KeyObject): Verified {
  if (typeof token !== 'string' || !token.includes('.')) return refused('Malformed command')
  const [payload = '', signature = ''] = token.split('.')
  const claims = claimsOf(payload)
  if (!claims) return refused('Unreadable command')
  const signed = bytesOf(signature)
  if (signed?.length !== SIGNATURE_BYTES) return refused('Malformed signature')
  if (!verify(null, Buffer.from(canonicalJson(claims)), publicKey, signed)) return refused('Wrong signature')
  return { valid: true, claims }
}

const refused = (error: string): Verified => ({ valid: false, error })

function claimsOf(payload: string): Claims | undefined {
  try {
    const claims: unknown = JSON.parse(bytesOf(payload)?.toString() ?? '')
    return claims && typeof claims === 'object' && !Array.isArray(claims) ? (claims as Claims) : undefined
  } catch {
    return undefined
  }
}

/**
 * Several Base64 texts stand for the same bytes. Only the canonical one is accepted, so that each command has
 * a single form.
 */
function bytesOf(base64: string): Buffer | undefined {
  const bytes = Buffer.from(base64, 'base64')
  return bytes.toString('base64') === base64 ? bytes : undefined
}

/** An HMAC over these facts, which proves that its sender has the company's secret. */
export function proofOf(secret: string, ...facts: string[]): string {
  return createHmac('sha256', secret).update(JSON.stringify(facts)).digest('hex')
}

export function isValidProof(given: unknown, secret: string, ...facts: string[]): boolean {
  const [right, sent] = [proofOf(secret, ...facts), String(given ?? '')].map((text) => Buffer.from(text))
  return right?.length === sent?.length && timingSafeEqual(right as Buffer, sent as Buffer)
}
