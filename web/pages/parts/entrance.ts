import { callApi, readToken } from '../../kit/index.ts'

export const APPLICATION = '/app/dashboard'

/** Whoever is still signed in goes on to the application, also when he has come back to the page by the browser's button. */
export function sendOnIfSignedIn(): void {
  void sendOn()
  addEventListener('pageshow', ({ persisted }) => persisted && void sendOn())
}

async function sendOn(): Promise<void> {
  if (!readToken()) return
  const answer = await callApi('GET', 'auth/me')
  if (answer.ok) location.replace(APPLICATION)
}
