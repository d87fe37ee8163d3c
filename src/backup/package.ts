/** Writes backup packages. `opening.ts` reads them. */
import { readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { nowUtc } from '../../core/dates.ts'
import type { Connection } from '../db/connection.ts'
import { computeFileHash, readInParts, retryWhileLocked, statOf, writeInParts } from '../db/files.ts'
import { hardwareFingerprintService } from '../setup/fingerprint.ts'
import { countOf, firstCompany, schemaVersionOf, UNKNOWN_COMPANY } from './contents.ts'
import { enterStage } from './stages.ts'

export const PACKAGE_FORMAT = 'QORVELIUM_BACKUP_PACKAGE'
export const PACKAGE_VERSION = '2.0.0'

const COUNTED_TABLES = [
  'accounts',
  'journal_entries',
  'sales_invoices',
  'purchase_invoices',
  'customers',
  'suppliers',
  'products',
  'warehouses',
  'users',
] as const

export interface BackupMetadata {
  format: 'QORVELIUM_QVLT_v2_UNENCRYPTED'
  createdAt: string
  companyId: string | null
  companyName: string
  schemaVersion: number
  dbSize: number
  sha256: string
  tableCounts: Record<(typeof COUNTED_TABLES)[number], number>
  machineGuid: string
  deviceFingerprint: string
}

const MAX_ATTACHMENT_BYTES = 15 * 1024 * 1024

/**
 * Writes a database and the files of the attachments folder as one package. `leftOut` has the names of the
 * attachments that are not included.
 */
export function writePackage(
  target: string,
  snapshot: string,
  database: Connection,
  attachments: string,
): { metadata: BackupMetadata; leftOut: string[] } {
  const sha256 = computeFileHash(snapshot) ?? ''
  const dbSize = statSync(snapshot).size
  const metadata = describe(database, { dbSize, sha256 })
  enterStage('pack', target, (dbSize * 4) / 3)
  const leftOut: string[] = []
  writeInParts(target, packageText(metadata, snapshot, attachmentsIn(attachments, leftOut)))
  return { metadata, leftOut }
}

function describe(
  database: Connection,
  { dbSize, sha256 }: Pick<BackupMetadata, 'dbSize' | 'sha256'>,
): BackupMetadata {
  const company = firstCompany(database)
  const { machineGuid, fingerprint } = hardwareFingerprintService.getDeviceFingerprint()
  return {
    format: 'QORVELIUM_QVLT_v2_UNENCRYPTED',
    createdAt: nowUtc(),
    companyId: company?.id ?? null,
    companyName: company?.name ?? UNKNOWN_COMPANY,
    schemaVersion: schemaVersionOf(database),
    dbSize,
    sha256,
    tableCounts: Object.fromEntries(
      COUNTED_TABLES.map((table) => [table, countOf(database, table)]),
    ) as BackupMetadata['tableCounts'],
    machineGuid,
    deviceFingerprint: fingerprint,
  }
}

/**
 * The package as indented JSON. It is written piece by piece, because the whole may exceed the longest
 * possible string. The parts of the database can be encoded one by one, because `readInParts` returns
 * multiples of 3 bytes.
 */
function* packageText(metadata: BackupMetadata, snapshot: string, attachments: Iterable<Attachment>) {
  const head = {
    format: PACKAGE_FORMAT,
    version: PACKAGE_VERSION,
    encryption: 'NONE',
    timestamp: nowUtc(),
    appVersion: '1.0.0',
    dbEngine: 'SQLite 3 (WAL mode)',
    metadata,
  }
  yield JSON.stringify(head, null, 2).slice(0, -'\n}'.length)
  yield ',\n  "attachments": {'
  let isFirst = true
  for (const [name, bytes] of attachments) {
    yield `${isFirst ? '' : ','}\n    ${JSON.stringify(name)}: "${bytes.toString('base64')}"`
    isFirst = false
  }
  yield `${isFirst ? '' : '\n  '}},\n  "checksum": "${metadata.sha256}",\n  "dbBase64": "`
  // As bytes, because a string would be scanned for characters beyond ASCII.
  for (const part of readInParts(snapshot)) yield Buffer.from(part.toString('base64'), 'latin1')
  yield '"\n}'
}

type Attachment = [name: string, bytes: Buffer]

/** Reads the small files of a folder. Large and unreadable ones are added to `leftOut`. */
function* attachmentsIn(folder: string, leftOut: string[]): Generator<Attachment> {
  for (const name of statOf(folder)?.isDirectory() ? readdirSync(folder) : []) {
    const bytes = smallFile(join(folder, name))
    if (bytes) yield [name, bytes]
    else leftOut.push(name)
  }
}

function smallFile(path: string): Buffer | undefined {
  try {
    const entry = statSync(path)
    const isSmall = entry.isFile() && entry.size < MAX_ATTACHMENT_BYTES
    return isSmall ? retryWhileLocked(() => readFileSync(path)) : undefined
  } catch (error) {
    console.warn(`[Backup] Attachment "${path}" left out:`, (error as Error).message)
    return undefined
  }
}
