/** The signed-in user, his company and his rights. */
import { hasAnyKey, isCompanyAdmin } from '../../core/permissions.ts'
import type { Company, Role, SessionDetails, SessionUser } from '../../src/access/types.ts'
import type { PermissionKey } from '../../src/db/permissionCatalogue.ts'
import type { FiscalYear } from '../../src/ledger/fiscal/context.ts'
import type { CompanySettings } from '../engines/company.ts'
import type { Member } from '../kit/act.ts'
import { showToast } from '../kit/toast.ts'

/** The fiscal year that the page shows. With `is_viewing` it can only be read. */
export type EffectiveFiscalYear = FiscalYear & { is_viewing?: boolean | number; follows_another?: boolean }

export interface PageSession {
  currentUser: SessionUser | null
  currentCompany: Company | null
  currentRoles: readonly Role[]
  userPermissions: readonly string[]
  /** Company settings and fiscal years, loaded by `loadActiveFiscalYearConfig`. */
  companySettings: CompanySettings | null
  currentActiveFiscalYear: FiscalYear | null
  currentEffectiveFiscalYear: EffectiveFiscalYear | null
  /** While true, nothing can be saved. */
  isViewingClosedFiscalYear: boolean
}

/** Global variables, because scripts that import nothing read them too. */
export const session = globalThis as unknown as PageSession

const NOBODY: PageSession = {
  currentUser: null,
  currentCompany: null,
  currentRoles: [],
  userPermissions: [],
  companySettings: null,
  currentActiveFiscalYear: null,
  currentEffectiveFiscalYear: null,
  isViewingClosedFiscalYear: false,
}

endSession()

export function startSession({ user, company, roles = [], permissions = [] }: SessionDetails): void {
  Object.assign(session, {
    currentUser: user,
    currentCompany: company ?? null,
    currentRoles: roles,
    userPermissions: permissions,
  })
}

export function endSession(): void {
  Object.assign(session, NOBODY)
}

/** Company administrators have all rights. */
export function isAdmin(): boolean {
  const { currentUser, currentRoles } = session
  return currentUser !== null && isCompanyAdmin(currentUser, currentRoles)
}

/** Whether the user has any of the rights. True if none is given. */
export function hasPermission(...keys: string[]): boolean {
  const { currentUser: user, currentRoles: roles, userPermissions: permissions } = session
  return keys.length === 0 || (user !== null && hasAnyKey({ user, roles, permissions }, keys))
}

export const NO_PERMISSION = 'عذرًا، لا تمتلك الصلاحية اللازمة لتنفيذ هذه العملية. يرجى مراجعة مسؤول النظام.'

/** Like `hasPermission`, and shows a message if the right is missing. */
export function ensurePermission(...keys: string[]): boolean {
  const isAllowed = hasPermission(...keys)
  if (!isAllowed) showToast(NO_PERMISSION, 'error')
  return isAllowed
}

/**
 * `erpModules` members that need any of the rights. Their buttons are hidden from other users, who would
 * otherwise fill in forms that the server refuses. Calls can be nested for members that need several rights.
 */
export function withRight<Given extends Record<string, Member>>(
  key: PermissionKey | readonly PermissionKey[],
  members: Given,
): Guarded<Given> {
  const keys = [key].flat()
  const guarded = Object.entries(members).map(([name, member]) => {
    const withTest: Member = (...args) => ensurePermission(...keys) && member(...args)
    const isAllowed = () => hasPermission(...keys) && (member.isAllowed?.() ?? true)
    return [name, Object.assign(withTest, { isAllowed })]
  })
  return Object.fromEntries(guarded)
}

/** Users without the right get false. */
type Guarded<Given extends Record<string, Member>> = {
  [Name in keyof Given]: (...args: Parameters<Given[Name]>) => ReturnType<Given[Name]> | false
}
