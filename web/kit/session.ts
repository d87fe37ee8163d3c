import { readStored, writeStored } from './stored.ts'

/** The token stands under both names; the second is read where the first is missing. */
const TOKEN_KEYS = ['reduveroz_oveva', 'ziredarar_uziraze_duvor']
const USER_KEY = 'qorvelium_user'
const COMPANY_KEY = 'qorvelium_company'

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

/** Remembers who has signed in, for this and every other page. */
export function saveSession({ token, user, company }: StoredSession): void {
  for (const key of TOKEN_KEYS) localStorage.setItem(key, token)
  store(USER_KEY, user)
  saveCompany(company)
}

/** Tells who signs in on another page of this browser. */
export function onSignIn(listener: (user: { id: string }) => void): void {
  addEventListener('storage', ({ key, newValue }) => {
    if (key === USER_KEY && newValue) listener(JSON.parse(newValue))
  })
}

/** Tells when another page of this browser has got a session, whoever has signed in there. */
export function onNewToken(listener: () => void): void {
  addEventListener('storage', ({ key, newValue }) => {
    if (key === TOKEN_KEYS.at(-1) && newValue) listener()
  })
}

/** Tells when the session has ended on another page of this browser. */
export function onSignOut(listener: () => void): void {
  addEventListener('storage', () => {
    if (!readToken()) listener()
  })
}

/** Keeps the company as the server knows it now. */
export function saveCompany(company: StoredCompany | null): void {
  store(COMPANY_KEY, company)
}

export function readToken(): string | null {
  return TOKEN_KEYS.map((key) => localStorage.getItem(key)).find(Boolean) ?? null
}

/** The company of the last session that was confirmed, known before the server has answered. */
export function readCompany(): StoredCompany | null {
  return readStored('localStorage', COMPANY_KEY)
}

/** Forgets a token that the server no longer takes. */
export function dropToken(): void {
  for (const key of TOKEN_KEYS) localStorage.removeItem(key)
}

/** Forgets who has signed in. Which company it was for stays known. */
export function dropSignIn(): void {
  dropToken()
  localStorage.removeItem(USER_KEY)
}

/** Forgets the session and what its screens have remembered. What the sign-in page has remembered stays. */
export function dropSession(): void {
  dropSignIn()
  localStorage.removeItem(COMPANY_KEY)
  sessionStorage.clear()
}

function store(key: string, record: object | null): void {
  if (record) writeStored('localStorage', key, record)
  else localStorage.removeItem(key)
}
