import type { DesktopWindow } from './shell/shell.ts'

/**
 * For tests: signs in at the first sign-in page with a prepared token. The token is passed as an argument and
 * never becomes part of a script.
 */
export async function useTestToken(window: DesktopWindow): Promise<void> {
  const { QORVELIUM_TEST_TOKEN: token } = process.env
  if (!token || !window.address.includes('desktop-login')) return
  console.log('[TEST HARNESS] Injecting token and navigating to /app#dashboard...')
  delete process.env.QORVELIUM_TEST_TOKEN
  await window.run((value) => {
    for (const key of ['reduveroz_oveva', 'ziredarar_uziraze_duvor']) localStorage.setItem(key, value)
    location.assign('/app#dashboard')
  }, token)
}
