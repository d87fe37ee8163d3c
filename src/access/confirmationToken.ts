import { createHmac, timingSafeEqual } from 'node:crypto'
import { textOf } from '../../core/text.ts'
import { installationKey } from '../db/keys.ts'
import { findManager, type Manager } from './managers.ts'
import { generateToken } from './passwords.ts'

const LIFETIME_MS = 2 * 60_000

/** The content of a token: manager, company, action, entity id, time of expiry and a random value. */
interface Payload {
  mid: string
  cid: string | null
  act: string
  eid: string | null
  exp: number
  rnd: string
}

export interface ProvenConsent {
  valid: true
  manager: Manager
  companyId: string | null
  action: string
}

export interface Consent {
  companyId: string | null
  managerUser: Pick<Manager, 'id' | 'company_id'>
  action: string
  entityId?: string | null
}

/** Signs a manager's approval of one operation, for the request that will carry it out. */
export function generateConfirmationToken(consent: Consent): string {
  const { companyId, managerUser, action, entityId = null } = consent
  const payload: Payload = {
    mid: managerUser.id,
    cid: companyId ?? managerUser.company_id,
    act: action,
    eid: entityId,
    exp: Date.now() + LIFETIME_MS,
    rnd: generateToken(8),
  }
  const text = Buffer.from(JSON.stringify(payload)).toString('base64url')
  return `${text}.${sign(text)}`
}

/** Returns the approval that a token proves, or null if it proves none for this operation. */
export function verifyConfirmationToken(
  token: unknown,
  expectedAction: string,
  expectedEntityId: string | null = null,
): ProvenConsent | null {
  const [text = '', signature = ''] = textOf(token).split('.')
  if (!isSignatureOf(text, signature)) return null
  const { mid, cid, act, eid, exp }: Payload = JSON.parse(Buffer.from(text, 'base64url').toString())
  if (Date.now() > exp || act !== expectedAction) return null
  if (eid && expectedEntityId && eid !== expectedEntityId) return null

  const manager = findManager(mid)
  if (!manager) return null
  if (manager.is_super_admin || (cid && manager.company_id !== cid)) {
    console.warn(
      `[Security] Cross-company manager authorization blocked: user company ${manager.company_id} !== token company ${cid}`,
    )
    return null
  }
  return { valid: true, manager, companyId: cid, action: act }
}

/** The key from the environment, or else the installation's own key. */
const signingKey = (): string => process.env.QORVELIUM_AUTH_SECRET || installationKey('approval')

function sign(text: string): string {
  return createHmac('sha256', signingKey()).update(text).digest('base64url')
}

function isSignatureOf(text: string, signature: string): boolean {
  const expected = Buffer.from(sign(text))
  const given = Buffer.from(signature)
  return expected.length === given.length && timingSafeEqual(expected, given)
}
