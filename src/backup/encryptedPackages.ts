import { createDecipheriv, createHash, hkdfSync, scryptSync } from 'node:crypto'
import { writeInParts } from '../db/files.ts'
import { Refusal } from '../http/refusal.ts'
import { hardwareFingerprintService } from '../setup/fingerprint.ts'
import { decoded, type Encoded, encodedText, readDocument } from './document.ts'
import { withTemporaryFile } from './places.ts'

/** The code of the refusal after which pages ask for the password of the backup. */
export const PASSWORD_REQUIRED = 'PASSWORD_REQUIRED'

/**
 * Decrypts the database of a first-version backup into `target` and returns its metadata, or undefined if it
 * has no database. Only the computer that made the backup can decrypt it, because the key depends on its
 * hardware.
 */
export function decryptPackage(
  file: string,
  members: Readonly<Record<string, unknown>>,
  password: string,
  target: string,
): Record<string, unknown> | undefined {
  return withTemporaryFile('verify', (plain) => {
    const { dbBase64, metadata } = plainMembers(file, members, password, plain)
    const database = encodedText(dbBase64)
    if (!database) return undefined
    writeInParts(target, decoded(plain, database))
    return { ...Object(metadata) }
  })
}

function plainMembers(
  file: string,
  { ciphertext, iv, authTag }: Readonly<Record<string, unknown>>,
  password: string,
  plain: string,
): Readonly<Record<string, unknown>> {
  try {
    const decipher = createDecipheriv('aes-256-gcm', keyFor(password), Buffer.from(String(iv), 'base64'), {
      authTagLength: 16,
    })
    decipher.setAuthTag(Buffer.from(String(authTag), 'base64'))
    writeInParts(plain, decrypted(file, encodedText(ciphertext) ?? '', decipher))
    return Object(readDocument(plain))
  } catch (error) {
    console.warn('[Backup] Encrypted package not opened:', (error as Error).message)
    throw new Refusal(
      'هذه نسخة احتياطية مشفرة من الإصدار السابق. تتطلب كلمة المرور الخاصة بها أو تم إنشاؤها على جهاز آخر.',
      { code: PASSWORD_REQUIRED },
    )
  }
}

function* decrypted(file: string, ciphertext: Encoded, decipher: ReturnType<typeof createDecipheriv>) {
  for (const part of decoded(file, ciphertext)) yield decipher.update(part)
  yield decipher.final()
}

/**
 * The settings with the four texts from which the first version derived its keys. They are secrets, so each
 * installation provides them itself.
 */
const TEXTS = {
  label: 'QORVELIUM_OLD_BACKUP_LABEL',
  salt: 'QORVELIUM_OLD_BACKUP_SALT',
  usualPassword: 'QORVELIUM_OLD_BACKUP_PASSWORD',
  purpose: 'QORVELIUM_OLD_BACKUP_PURPOSE',
}

function secretText(name: keyof typeof TEXTS): string {
  const text = process.env[TEXTS[name]]
  if (!text) throw new Error(`${TEXTS[name]} is not set`)
  return text
}

function keyFor(password: string): Buffer {
  const { fingerprint, machineGuid, volumeSerial } = hardwareFingerprintService.getDeviceFingerprint()
  const device = secretText('label') + [fingerprint, machineGuid, volumeSerial].join(':')
  const base = scryptSync(device, secretText('salt'), 32, { N: 16384, r: 8, p: 1 })
  const salt = createHash('sha256')
    .update(password || secretText('usualPassword'))
    .digest()
  return Buffer.from(hkdfSync('sha256', base, salt, secretText('purpose'), 32))
}
