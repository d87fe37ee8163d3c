/** Who is signed in to the console. It keeps a session of its own, apart from that of the application. */
import type { SignedInAdministrator } from '../../../src/backoffice/session/signIn.ts'
import { dropSignIn } from '../../kit/index.ts'

export const SA_AUTH_STATE = {
  IDLE: 'idle',
  CHECKING: 'checking',
  AUTHENTICATED: 'authenticated',
  UNAUTHENTICATED: 'unauthenticated',
  ERROR: 'error',
} as const

interface ConsoleSession {
  currentSaAuthState: (typeof SA_AUTH_STATE)[keyof typeof SA_AUTH_STATE]
  sessionAdminToken: string | null
  superAdminUser: SignedInAdministrator | null
}

export const saSession: ConsoleSession = {
  currentSaAuthState: SA_AUTH_STATE.IDLE,
  sessionAdminToken: null,
  superAdminUser: null,
}

/** Lasts as long as the browser's tab: a new one begins at the sign-in. */
const TOKEN_KEY = 'qorvelium_admin_session_token'

/** A browser that keeps nothing may refuse to hand its storage out at all. */
export function whereKept<T>(use: () => T): T | null {
  try {
    return use()
  } catch {
    return null
  }
}

export const adminToken = (): string | null =>
  saSession.sessionAdminToken ?? whereKept(() => sessionStorage.getItem(TOKEN_KEY))

export function keepToken(token: string): void {
  saSession.sessionAdminToken = token
  sessionStorage.setItem(TOKEN_KEY, token)
}

export const isSignedIn = (): boolean =>
  saSession.currentSaAuthState === SA_AUTH_STATE.AUTHENTICATED && saSession.superAdminUser !== null

const forgetters: (() => void)[] = []

/** What a screen has loaded for one administrator must not be shown to the next who signs in on this page. */
export function onSessionEnd(forget: () => void): void {
  forgetters.push(forget)
}

/** Forgets the session on this page, whatever the server still thinks of it. */
export function clearClientSession(): void {
  saSession.sessionAdminToken = null
  saSession.superAdminUser = null
  whereKept(() => sessionStorage.clear())
  whereKept(dropSignIn)
  for (const forget of forgetters) forget()
}
