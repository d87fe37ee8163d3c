/** The requests of the setup and sign-up pages, and the answers to them. */
import type { Installation } from '../access/installation.ts'
import type { Company } from '../access/types.ts'
import type { StorageDetails } from '../db/storageReport.ts'

type Folders = 'defaultDataDir' | 'suggestedNewDataDir' | 'currentDataDir' | 'storageDetails'

/** The answer of GET setup/status. It contains folders only for users who may choose them. */
export interface SetupOffer extends Omit<SetupStatus, Folders>, Partial<Pick<SetupStatus, Folders>> {
  /**
   * Whether this user may run a setup. Once there is a company, only its administrator and users at the
   * machine itself may do so.
   */
  maySetUp: boolean
  /** Whether the server can mail a link for a forgotten password. */
  sendsMail: boolean
}

export interface SetupStatus {
  /** Whether users can work here. True exactly if all checks are true. */
  isConfigured: boolean
  needsSetup: boolean
  checks: {
    databaseInitialized: boolean
    validCompanyExists: boolean
    adminAccountExists: boolean
    configMarked: boolean
    dbMarked: boolean
  }
  companyCount: number
  defaultDataDir: string
  /** The folder to propose for a new company. */
  suggestedNewDataDir: string
  currentDataDir: string
  storageDetails: StorageDetails
  company: Installation['company']
  appVersion: string
}

/**
 * The answer of POST setup/validate-directory to `{ path }`. With `toOpen`, the folder has to contain a
 * company.
 */
export interface ValidDirectory {
  valid: true
  normalizedPath: string
  /**
   * The company whose books are already in the folder. The setup can open it again, but adds no other company
   * next to it.
   */
  company?: { name: string }
}

/** The body of POST setup/first-run. */
export interface FirstRunRequest {
  company: {
    nameAr: string
    email: string
    nameEn?: string
    activity?: string
    phone?: string
    currency?: string
    address?: string
    taxNumber?: string
    commercialReg?: string
    country?: string
  }
  storage?: { dataPath?: string }
  admin: { fullName: string; username: string; password: string; email?: string }
  /** Adds the company even if the folder contains another one. */
  force?: boolean
}

/** A new session and its user. The answer also sets the cookie, for the lifetime of the session. */
interface SetupSession {
  success: true
  message: string
  token: string
  expiresAt: string
  dataPath: string
  user: { id: string; name: string; email: string | null; username: string; role: string }
  company: Pick<Company, 'id' | 'name' | 'email' | 'currency' | 'status'>
}

export interface FirstRunResult extends SetupSession {
  verified: true
  /** Whether the folder already contained this company, so that an earlier setup was completed. */
  recovered: boolean
}

/**
 * The body of POST setup/resume. With a folder, the server opens the company there, and works for it from
 * then on. `fullName` is used only if no user can sign in any more.
 */
export interface ResumeRequest {
  storage?: { dataPath: string }
  admin: { username?: string; email?: string; password: string; fullName?: string }
}

export interface ResumeResult extends SetupSession {
  resumed: true
}

/** The body of POST auth/register. */
export interface SignUpRequest {
  fullName: string
  email: string
  password: string
  companyName: string
  username?: string
  companyType?: string
  country?: string
  currency?: string
  /** An IANA or Windows name. */
  timezone?: string
  phone?: string
  address?: string
  taxNumber?: string
}

export interface SignUpResult {
  token: string
  expiresAt: string
  company: Pick<Company, 'id' | 'name' | 'slug' | 'currency' | 'country' | 'status'>
  user: { id: string; name: string; email: string; status: 'ACTIVE' }
}
