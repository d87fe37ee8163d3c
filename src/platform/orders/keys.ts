import { createHmac, createPrivateKey, createPublicKey, type KeyObject } from 'node:crypto'
import { installationKey } from '../../db/keys.ts'

/** What a private key of 32 bytes begins with in its standard form. */
const ED25519 = Buffer.from('302e020100300506032b657004220420', 'hex')

/**
 * The central server's keys, made at random when they are first needed. Those who have them could give orders, so they
 * stand in files of their owner and in no database.
 */
export const commandKeys = {
  /** What the central server shares with the workstations of one company, and with no other. */
  companySecret: (companyId: string): string =>
    createHmac('sha256', installationKey('order-secrets')).update(companyId).digest('hex'),

  /** What orders are signed with; it never leaves this server. */
  signingKey(): KeyObject {
    const seed = Buffer.from(installationKey('order-signing'), 'hex')
    return createPrivateKey({ key: Buffer.concat([ED25519, seed]), format: 'der', type: 'pkcs8' })
  },

  publicKey: (): KeyObject => createPublicKey(commandKeys.signingKey()),
}

/** What a workstation needs to carry out the orders of its company. */
export interface WorkstationKeys {
  resetSecret: string
  /** The public half of the signing key, in Base64. */
  verificationKey: string
}

export const workstationKeys = (companyId: string): WorkstationKeys => ({
  resetSecret: commandKeys.companySecret(companyId),
  verificationKey: commandKeys.publicKey().export({ format: 'der', type: 'spki' }).toString('base64'),
})

/** The key of such a text, or nothing where there is none or it is damaged. */
export function readVerificationKey(text: string | undefined): KeyObject | undefined {
  try {
    return text
      ? createPublicKey({ key: Buffer.from(text, 'base64'), format: 'der', type: 'spki' })
      : undefined
  } catch (error) {
    console.error('[RemoteCommands] The verification key cannot be read:', (error as Error).message)
    return undefined
  }
}
