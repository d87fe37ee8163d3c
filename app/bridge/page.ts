import type { ProgramCall } from '../shell/shell.ts'

/** What a page needs to know about a member of the bridge. */
export interface PageMember {
  name: string
  /** A value, a call without an answer, a call with an answer, or a function that runs inside the page. */
  kind: 'const' | 'send' | 'call' | 'local'
  value?: unknown
  /** Passes the session token of the page as the first argument. */
  needsSession?: boolean
}

/**
 * Gives a page the object through which it calls the desktop program. The function is copied into the page
 * and runs before the page's own scripts, so it can use nothing but its arguments.
 */
export function installBridge(call: ProgramCall, members: unknown): void {
  const session = () =>
    localStorage.getItem('reduveroz_oveva') || localStorage.getItem('ziredarar_uziraze_duvor')
  const local: Record<string, unknown> = { checkNetworkStatus: () => navigator.onLine }

  const memberOf = ({ name, kind, value, needsSession }: PageMember): unknown => {
    if (kind === 'const') return value
    if (kind === 'local') return local[name]
    if (kind === 'send') return (...args: unknown[]) => void call(name, args).catch(() => {})
    return (...args: unknown[]) => call(name, needsSession ? [session(), ...args] : args)
  }
  const bridge = Object.fromEntries(
    (members as PageMember[]).map((member) => [member.name, memberOf(member)]),
  )

  // The sign-in page gets an answer that it can show, even if the desktop program cannot be reached.
  const signIn = bridge.desktopLogin as (credentials: unknown) => Promise<unknown>
  bridge.desktopLogin = (credentials: unknown) =>
    signIn(credentials).catch((error: { message?: string; code?: string }) => ({
      success: false,
      message:
        error?.message?.trim() ||
        'فشل تسجيل الدخول. يرجى التحقق من صحة البريد الإلكتروني واسم المستخدم وكلمة المرور.',
      code: error?.code || 'IPC_ERROR',
    }))
  Object.defineProperty(globalThis, 'zorozirerIdazere', { value: Object.freeze(bridge) })
}
