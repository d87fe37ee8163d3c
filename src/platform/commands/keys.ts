import { createHmac, createPrivateKey, createPublicKey, type KeyObject } from 'node:crypto'
import { installationKey } from '../../db/keys.ts'

/** The bytes before the key in the standard form (PKCS #8) of an Ed25519 private key. */
const ED25519_KEY_PREFIX = Buffer.from('302e020100300506032b657004220420', 'hex')

/**
 * The keys of the central server, created at random on first use. They allow sending commands, so they are
 * kept in files that only their owner can read, not in a database.
 */
export const commandKeys = {
  /** Shared with the workstations of this company only. */
  companySecret: (companyId: string): string =>
    createHmac('sha256', installationKey('order-secrets')).update(companyId).digest('hex'),

  /** Signs the commands. It never leaves this server. */
  signingKey(): KeyObject {
    const seed = Buffer.from(installationKey('order-signing'), 'hex')
    return createPrivateKey({ key: Buffer.concat([ED25519_KEY_PREFIX, seed]), format: 'der', type: 'pkcs8' })
  },

  publicKey: (): KeyObject => createPublicKey(commandKeys.signingKey()),
}

/** What a workstation needs to check and execute the commands of its company. */
export interface WorkstationKeys {
  resetSecret: string
  /** The public key that belongs to the signing key, in Base64. */
  verificationKey: string
}

export const workstationKeys = (companyId: string): WorkstationKeys => ({
  resetSecret: commandKeys.companySecret(companyId),
  verificationKey: commandKeys.publicKey().export({ format: 'der', type: 'spki' }).toString('base64'),
})

/** Returns undefined if there is no text or if it is damaged. */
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
