/** What the pages of setup and sign-up send, and what they get back. */
import type { Installation } from '../access/installation.ts'
import type { Company } from '../access/types.ts'
import type { StorageDetails } from '../db/storageReport.ts'

type Folders = 'defaultDataDir' | 'suggestedNewDataDir' | 'currentDataDir' | 'storageDetails'

/** The answer of GET setup/status, with what the page may offer to whoever asks. Folders are told to who may choose them. */
export interface SetupOffer extends Omit<SetupStatus, Folders>, Partial<Pick<SetupStatus, Folders>> {
  /** Whether a setup would be taken from him. Once there is a company, that is so on the machine itself only. */
  maySetUp: boolean
  /** Whether a forgotten password can be replaced by letter. */
  sendsMail: boolean
}

/** How far this installation has been set up. */
export interface SetupStatus {
  /** Whether somebody can work here. It is true exactly when all checks are. */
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

/** The answer of POST setup/validate-directory to `{ path }`; with `toOpen` it has to hold a company. */
export interface ValidDirectory {
  valid: true
  normalizedPath: string
  /** The company whose books lie there already. The setup can open it again, and puts no other one beside it. */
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
  /** Adds the company to a folder that holds another one. */
  force?: boolean
}

/** A new session and whose it is. The answer also sets the cookie, for as long as the session lives. */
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
  /** Whether the folder held this company already, so that an earlier run has been completed. */
  recovered: boolean
}

/**
 * The body of POST setup/resume. `fullName` counts only where nobody can sign in any more. With a folder it means the
 * company there, which the server works for from then on.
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
  /** By its IANA or its Windows name. */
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
