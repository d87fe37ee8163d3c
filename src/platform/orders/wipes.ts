import { randomUUID } from 'node:crypto'
import { nowUtc } from '../../../core/dates.ts'
import type { WipeOrder } from '../../../core/orders/orders.ts'
import { commandKeys } from './keys.ts'
import { signOrder, verifyOrder } from './signing.ts'

export interface SignedWipe {
  payload: WipeOrder
  /** In Base64. */
  signature: string
  algorithm: 'Ed25519'
  signedToken: string
  /** The same text as `signedToken`. */
  token: string
}

export interface WipeRequest {
  companyId: string
  companyName?: string | null
  tombstoneId?: string | null
  wipeLocalData?: boolean
  /** The one workstation that it is for; without it the order holds for all of the company. */
  deviceFingerprint?: string | null
}

/** Orders workstations to delete what they keep of a company that has been deleted. */
export function signWipeCommand(wipe: WipeRequest): SignedWipe {
  if (!wipe.companyId) throw new Error('companyId is required for wipe command signing.')
  const payload: WipeOrder = {
    action: 'WIPE_LOCAL_COMPANY_DATA',
    algorithm: 'Ed25519',
    companyId: wipe.companyId,
    companyName: wipe.companyName || '',
    deviceFingerprint: wipe.deviceFingerprint || null,
    issuedAt: nowUtc(),
    nonce: randomUUID(),
    tombstoneId: wipe.tombstoneId || '',
    wipeLocalData: wipe.wipeLocalData !== false,
  }
  const token = signOrder(payload, commandKeys.signingKey())
  const [, signature = ''] = token.split('.')
  return { payload, signature, algorithm: 'Ed25519', signedToken: token, token }
}

/** What an order to wipe says, if this server has signed it. */
export function verifyWipeCommand(token: unknown): WipeOrder | undefined {
  const order = verifyOrder(token, commandKeys.publicKey())
  if (!order.valid) {
    console.warn('[RemoteCommands] Order to wipe refused:', order.error)
    return undefined
  }
  const { action, companyId } = order.claims
  if (action === 'WIPE_LOCAL_COMPANY_DATA' && companyId) return order.claims as unknown as WipeOrder
  console.warn('[RemoteCommands] Order to wipe refused: it orders something else.')
  return undefined
}
