/** The session of the console, which is separate from that of the application. */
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

/** Kept in the session storage, so each browser tab has to sign in. */
const TOKEN_KEY = 'qorvelium_admin_session_token'

/** Runs `use` and returns null if the browser denies access to its storage. */
export function tryStorage<T>(use: () => T): T | null {
  try {
    return use()
  } catch {
    return null
  }
}

export const adminToken = (): string | null =>
  saSession.sessionAdminToken ?? tryStorage(() => sessionStorage.getItem(TOKEN_KEY))

export function storeToken(token: string): void {
  saSession.sessionAdminToken = token
  sessionStorage.setItem(TOKEN_KEY, token)
}

export const isSignedIn = (): boolean =>
  saSession.currentSaAuthState === SA_AUTH_STATE.AUTHENTICATED && saSession.superAdminUser !== null

const sessionEndCallbacks: (() => void)[] = []

/**
 * Registers a function that deletes what a screen has loaded, so that the next administrator on this page
 * does not see it.
 */
export function onSessionEnd(forget: () => void): void {
  sessionEndCallbacks.push(forget)
}

/** Deletes the session in this browser only, not on the server. */
export function clearClientSession(): void {
  saSession.sessionAdminToken = null
  saSession.superAdminUser = null
  tryStorage(() => sessionStorage.clear())
  tryStorage(dropSignIn)
  for (const forget of sessionEndCallbacks) forget()
}
