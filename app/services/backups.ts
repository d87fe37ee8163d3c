import { generateSuggestedFilename, getDefaultBackupDir } from '../../src/backup/places.ts'
import { locateCompanyFile } from '../../src/db/connections.ts'
import type { DesktopShell } from '../shell/shell.ts'
import { ANY_FILE, type PickedPath, pickPath } from './pickPath.ts'
import { bearer, requestServer } from './serverRequests.ts'

/** The server that this workstation uses. `isRemote` means that another workstation runs it. */
export interface Server {
  url: string
  isRemote: boolean
}

interface Answer {
  success: boolean
  message?: string
  code?: string
  data?: Record<string, unknown>
}

const FILE_MISSING = 'يرجى تحديد مسار ملف النسخة الاحتياطية.'

/**
 * Backup operations for the data-management screen. The server carries them out, because only the server can
 * replace its database, and checks the user's permissions. So every call needs the session token of the page.
 */
export class BackupService {
  readonly #shell: DesktopShell
  readonly #server: () => Server

  constructor(shell: DesktopShell, server: () => Server) {
    this.#shell = shell
    this.#server = server
  }

  get backupDir(): string {
    return getDefaultBackupDir(locateCompanyFile())
  }

  async chooseSavePath(suggestedName?: string): Promise<PickedPath> {
    this.#requireOwnServer()
    const { folders } = this.#shell
    return pickPath(this.#shell, 'save', {
      title: 'تحديد مسار واسم حفظ النسخة الاحتياطية (QORVELIUM Backup)',
      folder: (await folders.documents()) ?? folders.downloads,
      fileName: suggestedName || generateSuggestedFilename(),
      filters: [{ name: 'نسخ احتياطية QORVELIUM (*.qvlt)', extensions: ['qvlt'] }, ANY_FILE],
    })
  }

  async chooseOpenPath(): Promise<PickedPath> {
    this.#requireOwnServer()
    return pickPath(this.#shell, 'open', {
      title: 'اختيار ملف النسخة الاحتياطية (.qvlt) للاستعادة',
      filters: [{ name: 'نسخ احتياطية QORVELIUM (*.qvlt, *.db)', extensions: ['qvlt', 'db'] }, ANY_FILE],
    })
  }

  async createBackup(token: unknown, path?: string): Promise<object> {
    this.#requireOwnServer()
    let destinationPath = path
    if (!destinationPath) {
      const picked = await this.chooseSavePath()
      if (picked.canceled) return { canceled: true, success: false }
      destinationPath = picked.filePath
    }
    const { success, message, data } = await this.#ask('create', token, { destinationPath })
    return success
      ? { ...data, success: true, canceled: false }
      : { success: false, canceled: false, error: message }
  }

  async validateBackup(token: unknown, filePath: unknown, password: unknown = ''): Promise<object> {
    if (!filePath) return { valid: false, error: FILE_MISSING }
    this.#requireOwnServer()
    const { success, message, code, data } = await this.#ask('validate', token, { filePath, password })
    if (success) return { ...data }
    const locked = code === 'PASSWORD_REQUIRED' && { isLegacyEncrypted: true, requiresPassword: true }
    return { ...data, ...locked, valid: false, error: message }
  }

  async restoreBackup(token: unknown, filePath: unknown, password: unknown = ''): Promise<object> {
    if (!filePath) return { success: false, error: FILE_MISSING }
    this.#requireOwnServer()
    const { success, message, data } = await this.#ask('restore', token, { filePath, password })
    return success ? { ...data, success: true } : { success: false, error: message }
  }

  /** The server of another workstation would look for the file on its own disks. */
  #requireOwnServer(): void {
    const { url, isRemote } = this.#server()
    if (isRemote)
      throw new Error(
        `بيانات الشركة محفوظة على الجهاز الرئيسي (${new URL(url).host}). يرجى إجراء النسخ الاحتياطي والاستعادة من ذلك الجهاز.`,
      )
  }

  async #ask(operation: string, token: unknown, body: object): Promise<Answer> {
    const response = await requestServer(`${this.#server().url}/api/storage/backup/${operation}`, {
      method: 'POST',
      headers: bearer(token),
      body,
    })
    return (await response.json()) as Answer
  }
}
