import type { DesktopSession } from '../../../src/access/desktopSignIn.ts'
import { type Answer, callApi, type Failure, type StoredSession } from '../../kit/index.ts'

/** What somebody will sign in with, once his company is there. */
export interface Credentials {
  companyEmail: string
  username: string
  password: string
}

/** Whether it is unknown what became of the form that was sent last. */
let isOpen = false

/**
 * Sends a form that opens a company to whoever fills it in. If its answer is lost, it may have been carried out: the next
 * press is then refused, since folder or address are taken by now, and its user simply signs in.
 */
export async function sendOrSignIn<Session extends StoredSession>(
  send: () => Promise<Answer<Session>>,
  credentials: () => Credentials | Promise<Credentials>,
): Promise<Answer<Session | DesktopSession>> {
  const wasOpen = isOpen
  const answer = await send()
  isOpen = !answer.ok && (wasOpen || isUnclear(answer))
  if (answer.ok || !wasOpen || isUnclear(answer)) return answer
  const entry = await callApi<DesktopSession>('POST', 'license/desktop-login', await credentials())
  return entry.ok ? entry : answer
}

const isUnclear = ({ status, code }: Failure): boolean => status === 0 || status >= 500 || code === 'NO_JSON'
