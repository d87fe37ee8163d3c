import { readStored, writeStored } from './stored.ts'

/** The token is stored under both names. The second is read if the first is missing. */
const TOKEN_KEYS = ['reduveroz_oveva', 'ziredarar_uziraze_duvor']
const USER_KEY = 'qorvelium_user'
const COMPANY_KEY = 'qorvelium_company'

/** Entries in `sessionStorage` that tell the sign-in page why the session has ended. */
export const SESSION_END = {
  /** Set for every reason. */
  expired: 'qorvelium_session_expired',
  /** By a restored backup. */
  restored: 'qorvelium_data_restored',
  /** Set unless the session was only unused for too long. */
  ended: 'qorvelium_session_ended',
}

export interface StoredCompany {
  id: string
  name: string
  timezone?: string | null
}

export interface StoredSession {
  token: string
  user: object | null
  company: StoredCompany | null
}

/** Stores the session for all pages of this browser. */
export function saveSession({ token, user, company }: StoredSession): void {
  for (const key of TOKEN_KEYS) localStorage.setItem(key, token)
  store(USER_KEY, user)
  saveCompany(company)
}

/** Calls back when a user signs in on another page of this browser. */
export function onSignIn(listener: (user: { id: string }) => void): void {
  addEventListener('storage', ({ key, newValue }) => {
    if (key === USER_KEY && newValue) listener(JSON.parse(newValue))
  })
}

/** Calls back when another page of this browser gets a new token, even for the same user. */
export function onNewToken(listener: () => void): void {
  addEventListener('storage', ({ key, newValue }) => {
    if (key === TOKEN_KEYS.at(-1) && newValue) listener()
  })
}

/** Calls back when the session ends on another page of this browser. */
export function onSignOut(listener: () => void): void {
  addEventListener('storage', () => {
    if (!readToken()) listener()
  })
}

export function saveCompany(company: StoredCompany | null): void {
  store(COMPANY_KEY, company)
}

export function readToken(): string | null {
  return TOKEN_KEYS.map((key) => localStorage.getItem(key)).find(Boolean) ?? null
}

/** The company of the last confirmed session, available before the server has answered. */
export function readCompany(): StoredCompany | null {
  return readStored('localStorage', COMPANY_KEY)
}

/** Removes a token that the server no longer accepts. */
export function dropToken(): void {
  for (const key of TOKEN_KEYS) localStorage.removeItem(key)
}

/** Removes token and user. The company stays known, for the next sign-in. */
export function dropSignIn(): void {
  dropToken()
  localStorage.removeItem(USER_KEY)
}

/**
 * Removes the session and everything that screens keep in `sessionStorage`. What the sign-in page remembers
 * stays.
 */
export function dropSession(): void {
  dropSignIn()
  localStorage.removeItem(COMPANY_KEY)
  sessionStorage.clear()
}

function store(key: string, record: object | null): void {
  if (record) writeStored('localStorage', key, record)
  else localStorage.removeItem(key)
}
