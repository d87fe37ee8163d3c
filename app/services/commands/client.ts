import { join } from 'node:path'
import { maskSecrets, type PasswordResetClaims } from '../../../core/commands/commands.ts'
import { nowUtc } from '../../../core/dates.ts'
import { textOf } from '../../../core/text.ts'
import type { Connection } from '../../../src/db/connection.ts'
import { withCompanyFile } from '../../../src/db/connections.ts'
import { readVerificationKey, type WorkstationKeys } from '../../../src/platform/commands/keys.ts'
import { proofOf, type Verified, verifyCommand } from '../../../src/platform/commands/signing.ts'
import type { LocalDatabaseManager, Workstation } from '../localCache/database.ts'
import { bearer } from '../serverRequests.ts'
import { CentralServer } from './centralServer.ts'
import { WorkstationCompany } from './company.ts'
import { describeCompany, type LocalCompanyInfo, type SyncResult, syncMetadata } from './metadata.ts'
import { isProcessed, recordProcessed, resetPassword } from './passwordReset.ts'

/** The parts of the program that the client of the central server uses. */
export interface ClientOptions {
  localDatabase: LocalDatabaseManager
  workstation: () => Workstation
  getCentralApiUrl: () => string
  /** Whether this workstation uses the database of another one. */
  isClientMode: () => boolean
  /** The folder for the program's settings. */
  folder: string
}

/** A command as the central server lists it. */
export interface ReceivedCommand {
  id?: string
  commandId?: string
  targetUserId?: string
  signedToken?: string
  signed_command_token?: string
}

export interface CommandResult {
  commandId: string
  success: boolean
  error?: string
  /** The command had already been executed. */
  replayed?: true
  updated?: true
  status?: 'APPLIED' | 'FAILED'
}

export interface Report {
  commandId: string
  companyId: string
  deviceFingerprint?: string
  status: 'APPLIED' | 'FAILED'
  targetUserId?: string | null
  executionTimestamp?: string | null
  errorMessage?: string | null
}

/** The central server's answer for a deleted company. */
export interface DeletionNotice {
  wipeLocalData?: unknown
  wipeCommand?: unknown
}

/** A fingerprint that matches every workstation. */
const ANY_WORKSTATION = 'win_default_fingerprint'

/**
 * Fetches the company's commands from the vendor's central server, executes them and reports the results. The
 * server's part is in `src/platform/commands`. No method ever rejects.
 */
export class DesktopCentralClient {
  readonly #options: ClientOptions
  readonly #central: CentralServer
  readonly #company: WorkstationCompany
  /** The last wipe command that this run has reported on. The server keeps repeating it. */
  #reportedWipeCommand: unknown

  constructor(options: ClientOptions) {
    this.#options = options
    this.#central = new CentralServer(options.getCentralApiUrl)
    this.#company = new WorkstationCompany(join(options.folder, 'workstation-company.json'))
  }

  /**
   * Remembers the company that works here. The session token is sent to the central server only if that
   * server has issued it.
   */
  async companySignedIn(companyId: string, token: string, serverUrl: string): Promise<void> {
    this.#company.remember(companyId)
    if (this.#central.isAt(serverUrl)) await this.#fetchKeys(token)
  }

  /**
   * Executes the pending commands of the central server. A workstation that uses another one's database
   * leaves them to that workstation.
   */
  async pollRemoteCommands(): Promise<CommandResult[]> {
    const companyId = this.#company.id
    if (!companyId || this.#options.isClientMode()) return []
    try {
      const { ok, data, ...reply } = await this.#requestCommands(companyId)
      if (!ok) return []
      if (data?.code === 'COMPANY_DELETED') {
        if (data.wipeCommand !== this.#reportedWipeCommand) await this.processCompanyWipeOrder(data)
        return []
      }
      return await this.processPendingRemoteCommands(
        data?.commands ?? (reply as { commands?: unknown }).commands,
      )
    } catch {
      // Offline. The next poll follows in a few seconds.
      return []
    }
  }

  #requestCommands(companyId: string) {
    const { fingerprint, hostname } = this.#options.workstation()
    const { resetSecret } = this.#company.keys
    const query = new URLSearchParams({ companyId, deviceFingerprint: fingerprint, deviceName: hostname })
    return this.#central.ask(`/api/license/commands/pending?${query}`, {
      headers: resetSecret ? { 'X-Workstation-Proof': proofOf(resetSecret, fingerprint) } : {},
    })
  }

  async processPendingRemoteCommands(records: unknown): Promise<CommandResult[]> {
    const results: CommandResult[] = []
    for (const record of Array.isArray(records) ? (records as ReceivedCommand[]) : []) {
      const result = await this.#processRecord(record)
      if (result) results.push(result)
    }
    return results
  }

  async #processRecord(record: ReceivedCommand): Promise<CommandResult | undefined> {
    const token = record.signedToken || record.signed_command_token
    if (!token) return undefined
    const id = record.commandId || record.id || ''
    const verified = this.verifySignedToken(token)
    if (!verified.valid)
      return this.#refuse(id, verified.error, `Invalid cryptographic signature: ${verified.error}`)
    const command = verified.claims as unknown as PasswordResetClaims
    const { action, commandId, companyId, expiresAt } = command
    if (action !== 'RESET_COMPANY_USER_PASSWORD') {
      console.warn(`[RemoteCommands] Command ignored, because this program does not know "${action}".`)
      return undefined
    }
    if (companyId !== this.#company.id)
      return this.#refuse(commandId, 'Company ID mismatch', 'Cross-tenant protection: Company ID mismatch')
    if (expiresAt && Date.parse(expiresAt) < Date.now()) return this.#refuse(commandId, 'Command expired')
    return this.#execute(command, { ...record, commandId: id })
  }

  async #refuse(commandId: string, error: string, errorMessage = error): Promise<CommandResult> {
    await this.#report({ commandId, status: 'FAILED', errorMessage })
    return { commandId, success: false, error }
  }

  /**
   * Nothing is awaited between the check for an earlier execution and the record of this one, so that no
   * command is executed twice.
   */
  async #execute(
    command: PasswordResetClaims,
    record: ReceivedCommand & { commandId: string },
  ): Promise<CommandResult> {
    const { commandId } = command
    if (this.#isExecuted(commandId)) {
      console.log(`[RemoteCommands] ${commandId} had already been executed.`)
      await this.#report({ commandId, status: 'APPLIED' })
      return { commandId, success: true, replayed: true, status: 'APPLIED' }
    }
    try {
      const targetUserId = resetPassword(command, this.#company.keys.resetSecret)
      this.#withLocalDatabase((file) => recordProcessed(file, command, targetUserId))
      console.log(`[RemoteCommands] ${command.targetUsername} has a new password.`)
      await this.#report({ commandId, status: 'APPLIED', targetUserId })
      return { commandId, success: true, updated: true, status: 'APPLIED' }
    } catch (error) {
      const errorMessage = maskSecrets((error as Error).message || 'Execution error', 300)
      console.error(`[RemoteCommands] ${commandId} has failed: ${errorMessage}`)
      const { targetUserId = null } = record
      await this.#report({ commandId: record.commandId, status: 'FAILED', targetUserId, errorMessage })
      return { commandId: record.commandId, success: false, error: errorMessage, status: 'FAILED' }
    }
  }

  #isExecuted(commandId: string): boolean {
    const check = (file: Connection) => isProcessed(file, commandId)
    if (this.#withLocalDatabase(check)) return true
    try {
      return withCompanyFile(check)
    } catch {
      return false
    }
  }

  /** An error is only logged, because the record in the company's database is the decisive one. */
  #withLocalDatabase<T>(work: (file: Connection) => T): T | undefined {
    try {
      return work(this.#options.localDatabase.init())
    } catch (error) {
      console.warn('[RemoteCommands] Local database not used:', (error as Error).message)
      return undefined
    }
  }

  #report(report: Omit<Report, 'companyId'>): Promise<void> {
    return this.acknowledgeCommand({ ...report, companyId: this.#company.id ?? '' })
  }

  /** Reports the result of a command, with a proof that this workstation belongs to the company. */
  async acknowledgeCommand(report: Report): Promise<void> {
    const { fingerprint, hostname } = this.#options.workstation()
    const { commandId, companyId, status, deviceFingerprint = fingerprint } = report
    const { resetSecret } = this.#company.keys
    const body = {
      commandId,
      companyId,
      deviceFingerprint,
      deviceName: hostname,
      status,
      targetUserId: report.targetUserId ?? null,
      executionTimestamp: report.executionTimestamp ?? nowUtc(),
      errorMessage: report.errorMessage ?? null,
      proof: resetSecret ? proofOf(resetSecret, commandId, status, deviceFingerprint) : null,
    }
    try {
      await this.#central.ask('/api/license/commands/ack', { method: 'POST', body })
    } catch (error) {
      // The server lists the order again, and the report is then repeated.
      console.warn(`[RemoteCommands] No report on ${commandId}:`, (error as Error).message)
    }
  }

  /** Deletes this workstation's copy of a deleted company if the central server has signed the command. */
  async processCompanyWipeOrder({ wipeLocalData, wipeCommand }: DeletionNotice): Promise<boolean> {
    const companyId = this.#company.id ?? ''
    const wipeToken = textOf(wipeCommand) || null
    const localWiped =
      wipeLocalData === true &&
      wipeToken !== null &&
      this.#isWipeCommandFor(wipeToken, companyId) &&
      this.#options.localDatabase.wipeCompanyAccountingData(companyId)
    const { fingerprint: deviceFingerprint } = this.#options.workstation()
    const body = { companyId, deviceFingerprint, localWiped, wipeToken }
    try {
      await this.#central.ask('/api/license/confirm-local-deletion', { method: 'POST', body })
      this.#reportedWipeCommand = wipeCommand
    } catch (error) {
      console.warn('[RemoteCommands] No report on the wiped data:', (error as Error).message)
    }
    return localWiped
  }

  #isWipeCommandFor(text: string, companyId: string): boolean {
    const command = this.verifySignedToken(text)
    const { action, companyId: meant } = command.valid ? command.claims : {}
    if (companyId && action === 'WIPE_LOCAL_COMPANY_DATA' && meant === companyId) return true
    console.warn('[RemoteCommands] Wipe command refused:', command.valid ? 'meant for others' : command.error)
    return false
  }

  /**
   * Checks that the central server has signed a command, and that the command is meant for this workstation
   * or for all. Returns its claims.
   */
  verifySignedToken(text: unknown): Verified {
    const key = readVerificationKey(this.#company.keys.verificationKey)
    if (!key) return { valid: false, error: 'No verification key' }
    const command = verifyCommand(text, key)
    const targetFingerprint = command.valid ? command.claims.deviceFingerprint : undefined
    const { fingerprint } = this.#options.workstation()
    if (
      targetFingerprint &&
      targetFingerprint !== fingerprint &&
      ![targetFingerprint, fingerprint].includes(ANY_WORKSTATION)
    )
      return { valid: false, error: 'Meant for another workstation' }
    return command
  }

  /** Copies the company's record and its users into the local database. */
  async syncMetadata(token?: string | null): Promise<SyncResult> {
    const result = await syncMetadata(this.#central, this.#options.localDatabase, this.#company.id, token)
    if (result.success && token) await this.#fetchKeys(token)
    return result
  }

  /** Only administrators of the company receive its keys. For other users, the known keys stay. */
  async #fetchKeys(token: string): Promise<void> {
    if (this.#options.isClientMode()) return
    try {
      const { ok, data } = await this.#central.ask('/api/license/commands/keys', {
        headers: bearer(token),
        timeoutMs: 8000,
      })
      if (ok && data) this.#company.rememberKeys(data as unknown as WorkstationKeys)
    } catch (error) {
      console.warn('[RemoteCommands] No keys from the central server:', (error as Error).message)
    }
  }

  getLocalCompanyInfo(): LocalCompanyInfo | null {
    const { id } = this.#company
    const cachedCompany = this.#withLocalDatabase(() => this.#options.localDatabase.getCompanyMeta(id))
    return id ? describeCompany(id, cachedCompany) : null
  }
}
