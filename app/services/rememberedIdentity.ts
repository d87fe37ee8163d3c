/*
 * Keeps one identity in a JSON file, encrypted and bound to the installation that saved it. Saving
 * encrypts both values with the protection of the system or, if that is absent or fails, with a
 * key derived from the installation id; a prefix on each cipher tells the reading side which way
 * to go back. Reading compares the installation ids before it decrypts anything and deletes a
 * record that does not match. A value that cannot be encrypted or decrypted becomes an empty text
 * instead of an error.
 */
import { createHash } from 'node:crypto'
import { join } from 'node:path'
import { nowUtc } from '../../core/dates.ts'
import { textOf } from '../../core/text.ts'
import { installationKey } from '../../src/db/keys.ts'
import { seal, unseal } from '../../src/platform/commands/sealing.ts'
import type { TextProtection } from '../shell/shell.ts'
import type { Installation } from './installation.ts'
import { JsonFile } from './jsonFile.ts'

/** The user name and mail address to fill in at the next sign-in. The password is never stored. */
export interface Identity {
  companyEmail: string
  username: string
  /**
   * The type allows no `false`: when nothing is remembered, `read` gives null instead.
   */
  rememberMe: true
}

interface IdentityRecord {
  /**
   * The id at the time of saving. The record is valid only while the installation still has it.
   */
  installationId: string
  emailCipher: string
  userCipher: string
  rememberMe: boolean
  savedAt: string
  /** In files from before identities were encrypted. */
  companyEmail?: string
  username?: string
}

/**
 * These prefixes are part of the stored format. `decryptIdentifier` returns a text with neither of
 * them unchanged, so after a change here, old ciphers would appear as if they were plain names.
 */
const BY_SYSTEM = 'dpapi:'
const BY_KEY = 'gcm:'

export class RememberedIdentity {
  readonly #file: JsonFile<IdentityRecord>
  readonly #installation: Installation
  readonly #protection: TextProtection | undefined

  constructor(folder: string, installation: Installation, protection?: TextProtection) {
    this.#file = new JsonFile(join(folder, 'remembered-identity.json'))
    this.#installation = installation
    this.#protection = protection
  }

  async save(identity: unknown): Promise<{ success: true; saved: boolean }> {
    // Null and undefined are treated as an empty object and so end as a refusal, not as an
    // exception.
    const { companyEmail, username, rememberMe, remember } = (identity ?? {}) as Record<string, unknown>
    const email = textOf(companyEmail)
    const user = textOf(username)
    // Either member name will do, but only the boolean counts: the text 'true' is a refusal.
    const isWanted = rememberMe === true || remember === true
    // One of the two values is enough to save. A refusal also deletes what an earlier call has
    // stored.
    if (!isWanted || (!email && !user)) {
      this.#discard()
      return { success: true, saved: false }
    }
    const [emailCipher, userCipher] = await Promise.all([
      this.encryptIdentifier(email),
      this.encryptIdentifier(user),
    ])
    this.#file.write({
      installationId: this.#installation.getInstallationId(),
      emailCipher,
      userCipher,
      rememberMe: true,
      savedAt: nowUtc(),
    })
    return { success: true, saved: true }
  }

  async read(): Promise<Identity | null> {
    // Ask for the id first: a new installation deletes the identity that the previous one has remembered.
    const installationId = this.#installation.getInstallationId()
    const record = this.#readFile()
    if (!record) return null
    // The file may lack members. A missing one is undefined and fails its comparison, so an
    // incomplete record is discarded like a foreign one.
    if (record.rememberMe !== true || record.installationId !== installationId) {
      console.warn(
        '[Security] Remembered identity is unverified or belongs to a different installation. Discarding.',
      )
      this.#discard()
      return null
    }
    // Decrypt both at once, because each request to the operating system can take long.
    const [companyEmail, username] = await Promise.all([
      record.emailCipher ? this.decryptIdentifier(record.emailCipher) : (record.companyEmail ?? ''),
      record.userCipher ? this.decryptIdentifier(record.userCipher) : (record.username ?? ''),
    ])
    return { companyEmail, username, rememberMe: true }
  }

  clear(): { success: true } {
    // Unlike `#discard`, this lets an error of the removal reach the caller.
    this.#file.remove()
    return { success: true }
  }

  async encryptIdentifier(text: string): Promise<string> {
    if (!text) return ''
    try {
      // The promise is awaited inside the `try`, so a rejection leads on to encryption with the
      // key below.
      if (this.#protection) return BY_SYSTEM + base64(await this.#protection.protect(text))
    } catch (error) {
      console.warn('[Security] The system protects no texts:', (error as Error).message)
    }
    try {
      const { iv, authTag, ciphertext } = seal(Buffer.from(text), this.#key())
      // Base64 contains no colon, so the colon can separate the parts. `decryptIdentifier` relies
      // on this order: iv, tag, ciphertext.
      return BY_KEY + [iv, authTag, ciphertext].map(base64).join(':')
    } catch (error) {
      console.warn('[Security] The identity is not remembered:', (error as Error).message)
      return ''
    }
  }

  /** Empty if the text cannot be decrypted on this machine. */
  async decryptIdentifier(text: string): Promise<string> {
    try {
      if (text.startsWith(BY_SYSTEM)) {
        const bytes = Buffer.from(text.slice(BY_SYSTEM.length), 'base64')
        // Without `await`, a rejection would bypass the `catch` below. Without a protection object
        // the result is empty.
        return (await this.#protection?.unprotect(bytes)) ?? ''
      }
      if (!text.startsWith(BY_KEY)) return text
      const parts = text.slice(BY_KEY.length).split(':')
      const [iv, authTag, ciphertext] = parts.map((part) => Buffer.from(part, 'base64'))
      // A missing part is undefined, while a surplus one shows only in the count.
      if (!iv || !authTag || !ciphertext || parts.length !== 3) return ''
      return unseal({ iv, authTag, ciphertext }, this.#key()).toString()
    } catch (error) {
      console.warn('[Security] decryptIdentifier notice:', (error as Error).message)
      return ''
    }
  }

  /**
   * One half of the key is the installation id, which the file contains. The other half is a secret of this
   * machine.
   */
  #key(): Buffer {
    // The variable takes precedence, and an empty one counts as not set. Texts encrypted under one
    // secret cannot be decrypted under another and then come back empty.
    const secret = process.env.QORVELIUM_IDENTITY_SECRET || installationKey('remembered-identity')
    // The digest has 32 bytes whatever the length of the id and the secret.
    return createHash('sha256')
      .update(this.#installation.getInstallationId() + secret)
      .digest()
  }

  #readFile(): Partial<IdentityRecord> | undefined {
    try {
      // If reading throws, the caller sees no identity, and `read` returns null without deleting
      // the file.
      return this.#file.read()
    } catch {
      return undefined
    }
  }

  #discard(): void {
    try {
      // A failing removal is only logged, so `save` and `read` can still return their results.
      this.#file.remove()
    } catch (error) {
      console.warn('[Security] The remembered identity stays on the disk:', (error as Error).message)
    }
  }
}

/**
 * A plain Uint8Array would ignore the encoding and print its numbers with commas, hence the
 * Buffer.
 */
const base64 = (bytes: Uint8Array): string => Buffer.from(bytes).toString('base64')
