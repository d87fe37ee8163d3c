import type { HostCall } from '../shell/shell.ts'

/** What a page has to know of a member of the bridge. */
export interface PageMember {
  name: string
  /** A value; a message that nobody answers; a question; or what the page answers itself. */
  kind: 'const' | 'send' | 'call' | 'local'
  value?: unknown
  /** The session of the page goes along as the first argument. */
  needsSession?: boolean
}

/**
 * Gives a page its way to the desktop program. It runs inside the page, before the page's own scripts, and knows
 * nothing of this module but its arguments.
 */
export function installBridge(call: HostCall, members: unknown): void {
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

  // Whoever signs in is told what is wrong, even if the program itself cannot be reached.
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
