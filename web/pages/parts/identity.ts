/**
 * The last user who signed in here and wants to be remembered. The desktop window stores him, or else the
 * browser.
 */
import { bridge, type Identity } from '../../kit/index.ts'

const KEYS = {
  rememberMe: 'qorvelium_remember_identity',
  companyEmail: 'qorvelium_saved_company_email',
  username: 'qorvelium_saved_username',
  /** Set if the setup stored the name without being asked to. */
  isFromSetup: 'qorvelium_identity_of_setup',
}

const isRemembered = (): boolean => localStorage.getItem(KEYS.rememberMe) === 'true'

/** Whether the last user has asked to be remembered. */
export const wantsToBeRemembered = (): boolean => isRemembered() && !localStorage.getItem(KEYS.isFromSetup)

export async function rememberedIdentity(): Promise<Identity | null> {
  const known = await bridge()
    ?.getRememberedIdentity?.()
    .catch((error) => console.error(error))
  if (known?.companyEmail || known?.username) return known
  if (!isRemembered()) return null
  const companyEmail = localStorage.getItem(KEYS.companyEmail) ?? ''
  const username = localStorage.getItem(KEYS.username) ?? ''
  return companyEmail || username ? { companyEmail, username, rememberMe: true } : null
}

export function rememberIdentity(
  { companyEmail, username }: Omit<Identity, 'rememberMe'>,
  { isFromSetup = false } = {},
): void {
  localStorage.setItem(KEYS.rememberMe, 'true')
  localStorage.setItem(KEYS.isFromSetup, isFromSetup ? 'true' : '')
  localStorage.setItem(KEYS.companyEmail, companyEmail)
  localStorage.setItem(KEYS.username, username)
  bridge()?.saveRememberedIdentity?.({ companyEmail, username, rememberMe: true }).catch(console.error)
}

export function clearSavedIdentity(): void {
  for (const key of Object.values(KEYS)) localStorage.removeItem(key)
  bridge()?.clearRememberedIdentity?.().catch(console.error)
}
