/** Who is at work here, on whose books, and what he may do. */
import { hasAnyKey, isCompanyAdmin } from '../../core/permissions.ts'
import type { Company, Role, SessionDetails, SessionUser } from '../../src/access/types.ts'
import type { PermissionKey } from '../../src/db/permissionCatalogue.ts'
import type { FiscalYear } from '../../src/ledger/fiscal/context.ts'
import type { CompanySettings } from '../engines/company.ts'
import type { Member } from '../kit/act.ts'
import { showToast } from '../kit/toast.ts'

/** A fiscal year as the company works in it, or only looks at it. */
export type EffectiveFiscalYear = FiscalYear & { is_viewing?: boolean | number; follows_another?: boolean }

export interface PageSession {
  currentUser: SessionUser | null
  currentCompany: Company | null
  currentRoles: readonly Role[]
  userPermissions: readonly string[]
  /** The settings of the company, and the fiscal years that they name: see `loadActiveFiscalYearConfig`. */
  companySettings: CompanySettings | null
  currentActiveFiscalYear: FiscalYear | null
  currentEffectiveFiscalYear: EffectiveFiscalYear | null
  /** While a year is only looked at, nothing can be written. */
  isViewingClosedFiscalYear: boolean
}

/** Every script of the page reads it by the same names, so it lives where all of them look. */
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

/** Company administrators pass every test of rights. */
export function isAdmin(): boolean {
  const { currentUser, currentRoles } = session
  return currentUser !== null && isCompanyAdmin(currentUser, currentRoles)
}

/** Whether the user may do what any one of the keys allows. */
export function hasPermission(...keys: string[]): boolean {
  const { currentUser: user, currentRoles: roles, userPermissions: permissions } = session
  return keys.length === 0 || (user !== null && hasAnyKey({ user, roles, permissions }, keys))
}

export const NO_PERMISSION = 'عذرًا، لا تمتلك الصلاحية اللازمة لتنفيذ هذه العملية. يرجى مراجعة مسؤول النظام.'

/** The same, and it tells the user when he may not. */
export function ensurePermission(...keys: string[]): boolean {
  const isAllowed = hasPermission(...keys)
  if (!isAllowed) showToast(NO_PERMISSION, 'error')
  return isAllowed
}

/**
 * Members for those who have a right to what they do. Nothing offers them to others, and nobody fills in a form that the
 * server would then refuse. Of several keys any one suffices.
 */
export function withRight(
  key: PermissionKey | readonly PermissionKey[],
  members: Record<string, Member>,
): Record<string, Member> {
  const keys = [key].flat()
  const guarded = Object.entries(members).map(([name, act]): [string, Member] => {
    const withTest: Member = (...args) => ensurePermission(...keys) && act(...args)
    return [name, Object.assign(withTest, { isAllowed: () => hasPermission(...keys) })]
  })
  return Object.fromEntries(guarded)
}
