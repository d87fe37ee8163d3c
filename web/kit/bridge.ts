import type { BackupCreationResult } from '../../src/backup/create.ts'
import type { RestoreResult } from '../../src/backup/restore.ts'
import type { BackupValidationResult } from '../../src/backup/validate.ts'
import type { StoredSession } from './session.ts'

/** The functions that the desktop program offers to its pages. */
export interface DesktopBridge {
  isDesktop?: boolean
  /** The id of the current run of the desktop program. */
  run?: string
  minimize?(): unknown
  maximize?(): unknown
  /** Hides the window; the program keeps running. */
  close?(): unknown
  /** Opens a path of the server in this window. */
  loadUrl?(path: string): unknown
  openDashboard?(): unknown
  openDesktopLogin?(): unknown
  openSetupWizard?(): unknown
  restartApp?(): unknown
  /** Signs in at the server whose pages the window shows. Never throws. */
  desktopLogin?(credentials: Identity & { password: string }): Promise<BridgeAnswer<StoredSession>>
  getRememberedIdentity?(): Promise<Identity | null>
  saveRememberedIdentity?(identity: Identity): Promise<unknown>
  clearRememberedIdentity?(): Promise<unknown>
  getNetworkConfig?(): Promise<{ config?: Partial<NetworkConfig>; localIps?: LanAddress[] }>
  saveNetworkConfig?(config: NetworkConfig): Promise<{ success: boolean; error?: string }>
  /** Asks another server which company it has, by its address or its pairing code. */
  testServerConnection?(target: string): Promise<HostTest>
  getAutostartStatus?(): Promise<{ openAtLogin: boolean }>
  setAutostartStatus?(enabled: boolean): Promise<unknown>
  getDataConfig?(): Promise<{ suggestedNewDataDir?: string; defaultDataDir?: string }>
  selectDataDirectory?(
    currentPath: string,
  ): Promise<{ canceled?: boolean; selectedPath?: string; error?: string }>
  /** Shows a folder in the system's file manager. */
  openDataFolder?(path: string): Promise<{ success: boolean; error?: string }>
  chooseBackupSavePath?(): Promise<FileResult>
  chooseBackupOpenPath?(): Promise<FileResult>
  /** Asks for a path if none is given. */
  createBackup?(options: { path: string | null }): Promise<BackupCreationResult | Refused>
  validateBackup?(path: string, password?: string): Promise<BackupValidationResult>
  restoreBackup?(path: string, password?: string): Promise<RestoreResult | Refused>
  /** Opens a document for printing. */
  printHtml?(document: string, options: object): Promise<FileResult>
  exportPdf?(document: string, options: object): Promise<FileResult>
  saveFileDialog?(file: {
    defaultFileName: string
    /** The content in Base64. */
    bufferBase64: string
    title: string
  }): Promise<FileResult>
}

/** The remembered part of a sign-in. The password is never stored. */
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

/** The result of something that was cancelled by the user or has failed. */
export interface Refused {
  success?: false
  canceled?: boolean
  error?: string
  code?: string
}

/** The server that this workstation uses: its own, or that of another workstation. */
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
  /** False if no company has been set up there yet. Older servers do not send it. */
  isConfigured?: boolean
}

/** The result of a dialog for opening or saving a file. */
export interface FileResult {
  success?: boolean
  canceled?: boolean
  error?: string
  filePath?: string
  fileName?: string
}

/** The functions of the desktop program, or null in a plain browser. */
export function bridge(): DesktopBridge | null {
  return globalThis.zorozirerIdazere ?? null
}
