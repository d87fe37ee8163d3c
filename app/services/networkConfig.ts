import { hostname } from 'node:os'
import { join } from 'node:path'
import { nowUtc } from '../../core/dates.ts'
import { readPairingCode } from '../../core/pairing.ts'
import { lanAddresses, MOST_STATUS_BYTES, plainAddress } from '../../src/http/lan.ts'
import { userDataFolder } from '../userFolder.ts'
import { hostFetch } from './hostFetch.ts'
import { JsonFile } from './jsonFile.ts'

/** Whose server this workstation works with, as its file keeps it. Files of earlier versions may lack some of it. */
export interface NetworkRecord {
  /** `client`: with another workstation's. Anything else: with its own. */
  mode: string
  serverHost: string
  serverPort: number
  serverUrl: string
  centralApiUrl: string
  updatedAt?: string
}

/** What a page sends to be kept. */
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

const OWN_SERVER = 'http://localhost:3000'
const STATUS_TIMEOUT_MS = 4000
const HEALTH_TIMEOUT_MS = 3000

const DEFAULTS = { mode: 'server', serverHost: 'localhost', serverPort: 3000, serverUrl: OWN_SERVER }

const OWN_ADDRESS =
  'هذا عنوان هذا الجهاز نفسه. اكتب عنوان الجهاز الذي يحفظ بيانات الشركة، أو اختر لهذا الجهاز دور الخادم الرئيسي إن كانت عليه.'

const CONNECTED = 'تم الاتصال بالخادم الرئيسي للشبكة المحلية بنجاح.'

export class DesktopNetworkConfig {
  readonly #folder: () => string
  #file: JsonFile<NetworkRecord> | undefined
  #record: Partial<NetworkRecord> = DEFAULTS

  constructor(folder = userDataFolder) {
    this.#folder = folder
  }

  getConfigPath(): string {
    return this.#stored.path
  }

  get #stored(): JsonFile<NetworkRecord> {
    this.#file ??= new JsonFile(join(this.#folder(), 'qorvelium-network-config.json'))
    return this.#file
  }

  /** The record as it stands in the file now. The environment counts before it and is never written there. */
  load(): Partial<NetworkRecord> {
    const { QORVELIUM_SERVER_URL, QORVELIUM_CENTRAL_API_URL } = process.env
    const record = { ...this.#read() }
    if (QORVELIUM_SERVER_URL) record.serverUrl = QORVELIUM_SERVER_URL
    else if (record.mode !== 'client') record.serverUrl = serverHere()
    const { centralApiUrl, serverUrl = OWN_SERVER } = record
    // Whoever has been told of no central server takes the one that he works with for it.
    const named = centralApiUrl === OWN_SERVER ? undefined : centralApiUrl
    record.centralApiUrl = QORVELIUM_CENTRAL_API_URL || named || serverUrl
    return record
  }

  /** Where the file is damaged, what was known before it goes on to hold. */
  #read(): Partial<NetworkRecord> {
    try {
      this.#record = this.#stored.read() ?? this.#record
    } catch (error) {
      console.warn('[NetworkConfig] Could not parse network config:', (error as Error).message)
    }
    return this.#record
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
      return { success: true, config }
    } catch (error) {
      const { message } = error as Error
      console.error('[NetworkConfig] Failed to save config:', message)
      return { success: false, error: message }
    }
  }

  /** Asks a host who it is, before anybody decides to work with it. */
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

  /** The server that this workstation has itself, whether or not it works with it now. */
  get #ownServer(): string {
    const { mode, serverUrl = OWN_SERVER } = this.load()
    return mode === 'client' ? serverHere() : serverUrl
  }

  /** Who works with himself as with another one starts no server any more. */
  #isOwn(url: string): boolean {
    const host = URL.parse(url)?.hostname.replace(/^\[|\]$/g, '')
    const name = hostname().toLowerCase()
    const names = ['127.0.0.1', name, `${name}.local`, ...lanAddresses().map(({ address }) => address)]
    return host !== undefined && names.includes(plainAddress(host)) && portOf(url) === portOf(this.#ownServer)
  }
}

export const desktopNetworkConfig = new DesktopNetworkConfig()

const serverHere = (): string => `http://localhost:${process.env.PORT || 3000}`

const portOf = (url: string): number => Number(URL.parse(url)?.port) || 80

function withScheme(text: string): string {
  const address = text.trim()
  return /^https?:\/\//i.test(address) ? address : `http://${address}`
}

/** Codes may hold a slash, as addresses do, so whatever can be read as a code is one. */
function addressOf(text: string): string {
  const { host, port } = readPairingCode(text) ?? {}
  return withScheme(host && port ? `${host}:${port}` : text).replace(/\/+$/, '')
}

/** Nothing if the host does not say; older ones do not know the question. */
async function askStatus(url: string): Promise<ConnectionTest | undefined> {
  try {
    const response = await hostFetch(`${url}/api/lan/status`, {
      timeoutMs: STATUS_TIMEOUT_MS,
      mostBytes: MOST_STATUS_BYTES,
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
    const { ok, status } = await hostFetch(`${url}/api/health`, { timeoutMs: HEALTH_TIMEOUT_MS })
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
