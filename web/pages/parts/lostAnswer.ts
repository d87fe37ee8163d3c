import type { DesktopSession } from '../../../src/access/desktopSignIn.ts'
import { type Answer, callApi, type Failure, type StoredSession } from '../../kit/index.ts'

/** The credentials by which the user signs in once the company exists. */
export interface Credentials {
  companyEmail: string
  username: string
  password: string
}

/** Whether the previous request may have been executed although its answer got lost. */
let isOutcomeUnknown = false

/**
 * Sends a form that creates or opens a company. If its answer gets lost, the server may have executed it. The
 * next attempt is then refused, because the folder or the mail address is already taken, and the user is
 * signed in instead.
 */
export async function sendOrSignIn<Session extends StoredSession>(
  send: () => Promise<Answer<Session>>,
  credentials: () => Credentials | Promise<Credentials>,
): Promise<Answer<Session | DesktopSession>> {
  const wasOutcomeUnknown = isOutcomeUnknown
  const answer = await send()
  isOutcomeUnknown = !answer.ok && (wasOutcomeUnknown || mayHaveSucceeded(answer))
  if (answer.ok || !wasOutcomeUnknown || mayHaveSucceeded(answer)) return answer
  const signInAnswer = await callApi<DesktopSession>('POST', 'license/desktop-login', await credentials())
  return signInAnswer.ok ? signInAnswer : answer
}

const mayHaveSucceeded = ({ status, code }: Failure): boolean =>
  status === 0 || status >= 500 || code === 'NO_JSON'
