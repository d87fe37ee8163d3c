import { createHash } from 'node:crypto'
import { createReadStream, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { getDefaultBackupDir } from '../../backup/places.ts'
import { validateBackupInWorker } from '../../backup/workerQueue.ts'
import { type BackupFile, backupFileAt, latestBooksFirst } from '../../db/backupFiles.ts'
import { formatMegabytes } from '../../db/databaseMetrics.ts'

export interface LatestBackupInfo {
  filename: string
  filePath: string
  sizeFormatted: string
  sizeBytes: number
  /** When the data was packed, as an ISO timestamp. */
  timestamp: string
  /** SHA-256; null until it is known. */
  checksum: string | null
  /** The result of the verification, as shown to the user. */
  status: string
}

export type KeptBackup = Pick<LatestBackupInfo, 'filename' | 'sizeFormatted' | 'timestamp'>

type Findings = Pick<LatestBackupInfo, 'checksum' | 'status'>

const VERIFIED = 'ناجحة وسليمة (Verified)'
const INVALID = 'غير صالحة للاستعادة (Invalid)'
const UNKNOWN: Findings = { checksum: null, status: 'لم يكتمل التحقق من سلامتها بعد' }

/** The settings page waits this long for the verification. A later result is shown the next time. */
const MAX_WAIT_MS = 3000

/** The backup with the newest data, which need not be the newest file. */
export async function getLatestBackup(): Promise<LatestBackupInfo | null> {
  const [newest] = backupsInFolder()
  if (!newest) return null
  const timeout = new AbortController()
  const findings = await Promise.race([
    findingsOf(newest),
    wait(MAX_WAIT_MS, UNKNOWN, { signal: timeout.signal }),
  ])
  timeout.abort()
  const { path: filePath, sizeBytes } = newest
  return { ...factsOf(newest), filePath, sizeBytes, ...findings }
}

export const getKeptBackups = (): KeptBackup[] => backupsInFolder().map(factsOf)

const factsOf = ({ name, sizeBytes, packedMs }: BackupFile): KeptBackup => ({
  filename: name,
  sizeFormatted: formatMegabytes(sizeBytes),
  timestamp: new Date(packedMs).toISOString(),
})

function backupsInFolder(): BackupFile[] {
  const folder = getDefaultBackupDir()
  return namesIn(folder)
    .filter((name) => /\.(qvlt|bak)$/.test(name))
    .flatMap((name) => backupFileAt(join(folder, name)) ?? [])
    .sort(latestBooksFirst)
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

/**
 * The verification of the newest backup. It is cached because reading the backup of a large company takes a
 * while.
 */
let lastExamination: { mark: string; findings: Promise<Findings> } | undefined

const fileVersionOf = ({ path, sizeBytes, mtimeMs }: BackupFile): string => [path, sizeBytes, mtimeMs].join()

function findingsOf(backup: BackupFile): Promise<Findings> {
  const mark = fileVersionOf(backup)
  if (lastExamination?.mark !== mark) lastExamination = { mark, findings: examine(backup.path) }
  return lastExamination.findings
}

/** Notes that a backup was verified when it was made, so that only its checksum remains to be computed. */
export function rememberVerifiedBackup(file: string): void {
  const backup = backupFileAt(file)
  if (backup) lastExamination = { mark: fileVersionOf(backup), findings: examine(file, true) }
}

async function examine(file: string, isSound?: boolean): Promise<Findings> {
  try {
    const checksum = await hashOf(file)
    const isUsable = isSound ?? (await validateBackupInWorker(file)).valid
    return { checksum, status: isUsable ? VERIFIED : INVALID }
  } catch (error) {
    console.warn(`[BackOffice] Backup "${file}" not verified:`, (error as Error).message)
    lastExamination = undefined
    return UNKNOWN
  }
}

async function hashOf(file: string): Promise<string> {
  const hash = createHash('sha256')
  for await (const chunk of createReadStream(file)) hash.update(chunk)
  return hash.digest('hex')
}
