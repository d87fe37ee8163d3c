import { randomUUID } from 'node:crypto'
import type { WipeOrder } from '../../../core/commands/commands.ts'
import { nowUtc } from '../../../core/dates.ts'
import { commandKeys } from './keys.ts'
import { signCommand, verifyCommand } from './signing.ts'

export interface SignedWipe {
  payload: WipeOrder
  /** Base64. */
  signature: string
  algorithm: 'Ed25519'
  signedToken: string
  /** The same as `signedToken`. */
  token: string
}

export interface WipeRequest {
  companyId: string
  companyName?: string | null
  tombstoneId?: string | null
  wipeLocalData?: boolean
  /**
   * The workstation that the command is for. Without it, the command applies to all workstations of the
   * company.
   */
  deviceFingerprint?: string | null
}

/** Signs the command by which workstations delete their data of a deleted company. */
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
  const token = signCommand(payload, commandKeys.signingKey())
  const [, signature = ''] = token.split('.')
  return { payload, signature, algorithm: 'Ed25519', signedToken: token, token }
}

/** Returns the content of a wipe command if this server has signed it. */
export function verifyWipeCommand(token: unknown): WipeOrder | undefined {
  const command = verifyCommand(token, commandKeys.publicKey())
  if (!command.valid) {
    console.warn('[RemoteCommands] Wipe command refused:', command.error)
    return undefined
  }
  const { action, companyId } = command.claims
  if (action === 'WIPE_LOCAL_COMPANY_DATA' && companyId) return command.claims as unknown as WipeOrder
  console.warn('[RemoteCommands] Wipe command refused: it has another action.')
  return undefined
}
