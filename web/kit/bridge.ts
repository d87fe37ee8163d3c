import type { BackupCreationResult } from '../../src/backup/create.ts'
import type { RestoreResult } from '../../src/backup/restore.ts'
import type { BackupValidationResult } from '../../src/backup/validate.ts'
import type { StoredSession } from './session.ts'

/** What the desktop window offers to its pages. Each part adds the members that it needs. */
export interface DesktopBridge {
  isDesktop?: boolean
  /** Tells one run of the desktop program from the next. */
  run?: string
  minimize?(): unknown
  maximize?(): unknown
  /** Hides the window; the program goes on. */
  close?(): unknown
  /** Opens a path of the server in this window. */
  loadUrl?(path: string): unknown
  openDashboard?(): unknown
  openDesktopLogin?(): unknown
  openSetupWizard?(): unknown
  restartApp?(): unknown
  /** Signs in at the server that the window shows; never throws. */
  desktopLogin?(credentials: Identity & { password: string }): Promise<BridgeAnswer<StoredSession>>
  getRememberedIdentity?(): Promise<Identity | null>
  saveRememberedIdentity?(identity: Identity): Promise<unknown>
  clearRememberedIdentity?(): Promise<unknown>
  getNetworkConfig?(): Promise<{ config?: Partial<NetworkConfig>; localIps?: LanAddress[] }>
  saveNetworkConfig?(config: NetworkConfig): Promise<{ success: boolean; error?: string }>
  /** Asks a host who it is, by its address or its pairing code. */
  testServerConnection?(target: string): Promise<HostTest>
  getAutostartStatus?(): Promise<{ openAtLogin: boolean }>
  setAutostartStatus?(enabled: boolean): Promise<unknown>
  getDataConfig?(): Promise<{ suggestedNewDataDir?: string; defaultDataDir?: string }>
  selectDataDirectory?(
    currentPath: string,
  ): Promise<{ canceled?: boolean; selectedPath?: string; error?: string }>
  /** Shows a folder in the system's file manager. */
  openDataFolder?(path: string): Promise<{ success: boolean; error?: string }>
  chooseBackupSavePath?(): Promise<SavedFile>
  chooseBackupOpenPath?(): Promise<SavedFile>
  /** Without a path it asks for one itself. */
  createBackup?(options: { path: string | null }): Promise<BackupCreationResult | Refused>
  validateBackup?(path: string, password?: string): Promise<BackupValidationResult>
  restoreBackup?(path: string, password?: string): Promise<RestoreResult | Refused>
  /** Opens a document for printing. */
  printHtml?(document: string, options: object): Promise<SavedFile>
  exportPdf?(document: string, options: object): Promise<SavedFile>
  saveFileDialog?(file: {
    defaultFileName: string
    /** The content in Base64. */
    bufferBase64: string
    title: string
  }): Promise<SavedFile>
}

/** Who signs in at which company. The password is never kept. */
export interface Identity {
  companyEmail: string
  username: string
  rememberMe: boolean
}

export interface BridgeAnswer<T> {
  success: boolean
  data?: T
  message?: string
  code?: string
}

/** Why something has not been done: the user has called it off, or it has failed. */
export interface Refused {
  success?: false
  canceled?: boolean
  error?: string
  code?: string
}

/** Which server this workstation works with: its own, or that of another one. */
export interface NetworkConfig {
  mode: 'server' | 'client'
  serverHost: string
  serverPort: number
  serverUrl: string
}

export interface LanAddress {
  interface: string
  address: string
  url: string
}

export interface HostTest {
  success: boolean
  message?: string
  company?: { name: string; currency?: string | null } | null
  /** False where nobody has set up a company yet. Older hosts do not say. */
  isConfigured?: boolean
}

/** What became of a file that the user was asked about. */
export interface SavedFile {
  success?: boolean
  canceled?: boolean
  error?: string
  filePath?: string
  fileName?: string
}

/** The desktop window around this page, or null in a plain browser. */
export function bridge(): DesktopBridge | null {
  return globalThis.zorozirerIdazere ?? null
}
