import { hostname } from 'node:os'
import { join } from 'node:path'
import { nowUtc } from '../../core/dates.ts'
import { readPairingCode } from '../../core/pairing.ts'
import { lanAddresses, MAX_STATUS_BYTES, plainAddress } from '../../src/http/lan.ts'
import { sharedFolder, userDataFolder } from '../userFolder.ts'
import { JsonFile } from './jsonFile.ts'
import { requestServer } from './serverRequests.ts'

/**
 * The server that this workstation uses, as stored in its settings file. Files of earlier versions may lack
 * some fields.
 */
export interface NetworkRecord {
  /** `client` means the server of another workstation, every other value its own. */
  mode: string
  serverHost: string
  serverPort: number
  serverUrl: string
  centralApiUrl: string
  updatedAt?: string
}

/** The program's folder may be a copy of another computer's, whose settings do not apply here. */
interface SharedRecord extends NetworkRecord {
  computer: string
}

export interface NetworkChoice extends Partial<Omit<NetworkRecord, 'serverPort'>> {
  serverPort?: number | string
}

export interface ConnectionTest {
  success: boolean
  message: string
  url?: string
  company?: { name?: string; currency?: string | null } | null
  isConfigured?: boolean
  backupStatus?: unknown
}

export type SaveResult = { success: true; config: NetworkRecord } | { success: false; error: string }

const FILE = 'qorvelium-network-config.json'
const OWN_SERVER = 'http://localhost:3000'
const STATUS_TIMEOUT_MS = 4000
const HEALTH_TIMEOUT_MS = 3000

const DEFAULTS = { mode: 'server', serverHost: 'localhost', serverPort: 3000, serverUrl: OWN_SERVER }

const OWN_ADDRESS =
  'هذا عنوان هذا الجهاز نفسه. اكتب عنوان الجهاز الذي يحفظ بيانات الشركة، أو اختر لهذا الجهاز دور الخادم الرئيسي إن كانت عليه.'

const CONNECTED = 'تم الاتصال بالخادم الرئيسي للشبكة المحلية بنجاح.'

export class DesktopNetworkConfig {
  readonly #folder: () => string
  readonly #shared: JsonFile<SharedRecord> | undefined
  #file: JsonFile<NetworkRecord> | undefined
  #record: Partial<NetworkRecord> = DEFAULTS

  constructor(folder = userDataFolder, shared = sharedFolder()) {
    this.#folder = folder
    this.#shared = shared ? new JsonFile(join(shared, FILE)) : undefined
  }

  getConfigPath(): string {
    return this.#stored.path
  }

  get #stored(): JsonFile<NetworkRecord> {
    this.#file ??= new JsonFile(join(this.#folder(), FILE))
    return this.#file
  }

  /** Reads the settings from the file. Environment variables take precedence, and are never written to it. */
  load(): Partial<NetworkRecord> {
    const { QORVELIUM_SERVER_URL, QORVELIUM_CENTRAL_API_URL } = process.env
    const record = { ...this.#read() }
    if (QORVELIUM_SERVER_URL) record.serverUrl = QORVELIUM_SERVER_URL
    else if (record.mode !== 'client') record.serverUrl = localServerUrl()
    const { centralApiUrl, serverUrl = OWN_SERVER } = record
    // If no central server is set, it is the server that this workstation uses.
    const configured = centralApiUrl === OWN_SERVER ? undefined : centralApiUrl
    record.centralApiUrl = QORVELIUM_CENTRAL_API_URL || configured || serverUrl
    return record
  }

  /** If the file is damaged, the last known settings stay in force. */
  #read(): Partial<NetworkRecord> {
    try {
      this.#record = this.#stored.read() ?? this.#readShared() ?? this.#record
    } catch (error) {
      console.warn('[NetworkConfig] Could not parse network config:', (error as Error).message)
    }
    return this.#record
  }

  #readShared(): Partial<NetworkRecord> | undefined {
    const { computer, ...record } = this.#shared?.read() ?? {}
    return computer === hostname() ? record : undefined
  }

  /**
   * Lets other Windows users of this computer work with the same server, unless they choose another one. Otherwise the
   * program would start a server of its own for them, and offer to set up the company again.
   */
  shareSettings(): void {
    try {
      const own = this.#stored.read() as NetworkRecord | undefined
      if (own) this.#shared?.write({ ...own, computer: hostname() })
    } catch (error) {
      console.warn(
        '[NetworkConfig] Other users of this computer have to choose the server themselves:',
        error,
      )
    }
  }

  getCentralApiUrl(): string {
    return this.load().centralApiUrl ?? OWN_SERVER
  }

  save(choice: NetworkChoice): SaveResult {
    try {
      const mode = choice.mode === 'client' ? 'client' : 'server'
      const serverHost = (choice.serverHost || 'localhost')
        .trim()
        .replace(/^https?:\/\//i, '')
        .replace(/:\d+$/, '')
      const port = Number.parseInt(String(choice.serverPort || 3000), 10)
      const serverPort = port > 0 ? port : 3000
      const serverUrl =
        mode === 'client' ? withScheme(choice.serverUrl || `${serverHost}:${serverPort}`) : OWN_SERVER
      if (mode === 'client' && this.#isOwn(serverUrl)) throw new Error(OWN_ADDRESS)
      const central =
        choice.centralApiUrl || process.env.QORVELIUM_CENTRAL_API_URL || this.#read().centralApiUrl
      const config: NetworkRecord = {
        mode,
        serverHost,
        serverPort,
        serverUrl,
        centralApiUrl: withScheme(central || OWN_SERVER),
        updatedAt: nowUtc(),
      }
      this.#stored.write(config)
      this.#record = config
      this.shareSettings()
      return { success: true, config }
    } catch (error) {
      const { message } = error as Error
      console.error('[NetworkConfig] Failed to save config:', message)
      return { success: false, error: message }
    }
  }

  /** Checks that another server answers, before the workstation is set to use it. */
  async testConnection(target?: unknown): Promise<ConnectionTest> {
    const text = typeof target === 'string' ? target.trim() : ''
    if (!text) return { success: false, message: 'يرجى إدخال عنوان خادم الشبكة المحلية أو رمز الاقتران.' }
    const url = addressOf(text)
    if (this.#isOwn(url)) return { success: false, url, message: OWN_ADDRESS }
    return (await askStatus(url)) ?? (await askHealth(url))
  }

  getLocalNetworkInterfaces() {
    return lanAddresses().map(({ name, address }) => ({
      interface: name,
      address,
      url: `http://${address}:${portOf(this.#ownServer)}`,
    }))
  }

  /** The address of this workstation's own server, even while it uses another one. */
  get #ownServer(): string {
    const { mode, serverUrl = OWN_SERVER } = this.load()
    return mode === 'client' ? localServerUrl() : serverUrl
  }

  /**
   * Whether an address is that of this workstation. As a client of itself, the workstation would no longer
   * start its server.
   */
  #isOwn(url: string): boolean {
    const host = URL.parse(url)?.hostname.replace(/^\[|\]$/g, '')
    const name = hostname().toLowerCase()
    const names = ['127.0.0.1', name, `${name}.local`, ...lanAddresses().map(({ address }) => address)]
    return host !== undefined && names.includes(plainAddress(host)) && portOf(url) === portOf(this.#ownServer)
  }
}

export const desktopNetworkConfig = new DesktopNetworkConfig()

const localServerUrl = (): string => `http://localhost:${process.env.PORT || 3000}`

const portOf = (url: string): number => Number(URL.parse(url)?.port) || 80

function withScheme(text: string): string {
  const address = text.trim()
  return /^https?:\/\//i.test(address) ? address : `http://${address}`
}

/**
 * A pairing code may contain a slash, as an address does, so every text that can be read as a code is taken
 * for one.
 */
function addressOf(text: string): string {
  const { host, port } = readPairingCode(text) ?? {}
  return withScheme(host && port ? `${host}:${port}` : text).replace(/\/+$/, '')
}

/** Undefined if the server does not answer. Servers of earlier versions do not have this route. */
async function askStatus(url: string): Promise<ConnectionTest | undefined> {
  try {
    const response = await requestServer(`${url}/api/lan/status`, {
      timeoutMs: STATUS_TIMEOUT_MS,
      maxBytes: MAX_STATUS_BYTES,
    })
    if (!response.ok) return undefined
    const { data } = (await response.json()) as { data?: Omit<ConnectionTest, 'success' | 'message'> }
    const { company = null, isConfigured, backupStatus } = data ?? {}
    const message = company?.name
      ? `تم التحقق بنجاح من الخادم: منشأة "${company.name}" (العملة: ${company.currency || 'الافتراضية'}).`
      : CONNECTED
    return { success: true, url, company, isConfigured, backupStatus, message }
  } catch {
    return undefined
  }
}

async function askHealth(url: string): Promise<ConnectionTest> {
  try {
    const { ok, status } = await requestServer(`${url}/api/health`, { timeoutMs: HEALTH_TIMEOUT_MS })
    if (ok) return { success: true, url, message: CONNECTED }
    return {
      success: false,
      url,
      message: `استجاب الخادم برمز الحالة ${status}. يرجى التأكد من تشغيل خادم QORVELIUM.`,
    }
  } catch {
    return {
      success: false,
      message: `تعذر الوصول إلى الخادم على العنوان المحدد. تأكد من أن الجهاز الرئيسي يعمل وأن جدار الحماية (Firewall) يسمح بالاتصال على المنفذ ${portOf(url)}.`,
    }
  }
}
