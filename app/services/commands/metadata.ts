import type { Row } from '../../../src/db/sql.ts'
import type { CompanyMeta, LocalDatabaseManager } from '../localCache/database.ts'
import { bearer } from '../serverRequests.ts'
import type { CentralServer, Reply } from './centralServer.ts'

export interface SyncResult {
  success: boolean
  message: string
  code?: string
  error?: string
  offline?: true
  suspended?: true
  company?: unknown
  users?: unknown
  serverTime?: unknown
}

export interface LocalCompanyInfo {
  companyId: string
  companyName?: string
  companyEmail?: string | null
  phone?: string | null
  currency: string
  timezone: string
}

const SUSPENDED: Readonly<Record<string, string>> = {
  COMPANY_SUSPENDED: 'تم إيقاف حساب المؤسسة من قبل الإدارة المركزية.',
  USER_SUSPENDED: 'تم إيقاف حساب هذا المستخدم.',
}

/** Copies a company's record and its users from the central server into the local database. */
export async function syncMetadata(
  central: CentralServer,
  localDatabase: LocalDatabaseManager,
  companyId: string | undefined,
  token: string | null | undefined,
): Promise<SyncResult> {
  if (!companyId)
    return { success: false, code: 'NO_COMPANY', message: 'لم يتم تسجيل دخول أي منشأة على هذا الجهاز بعد.' }
  if (!(await central.isReachable()))
    return { success: false, offline: true, message: 'لا يمكن مزامنة بيانات المنشأة دون اتصال بالإنترنت.' }
  try {
    const reply = await central.ask(`/api/v1/sync/metadata?${new URLSearchParams({ companyId })}`, {
      headers: { 'x-company-id': companyId, ...bearer(token) },
      timeoutMs: 8000,
    })
    if (!reply.ok || reply.success === false) return refusalOf(reply)
    const { company, users, serverTime } = reply.data ?? {}
    localDatabase.saveCompanyMeta(company as Row)
    localDatabase.saveUsersCache(companyId, users as Row[])
    const message = 'تمت مزامنة بيانات المنشأة والمستخدمين بنجاح مع الخادم المركزي.'
    return { success: true, company, users, serverTime, message }
  } catch (error) {
    const message = 'تعذر الاتصال بالخادم المركزي لمزامنة البيانات.'
    return { success: false, error: (error as Error).message, message }
  }
}

function refusalOf({ code, message, error }: Reply): SyncResult {
  const refusalCode = code || (error as { code?: string } | undefined)?.code || 'SYNC_FAILED'
  const suspended = SUSPENDED[refusalCode]
  return suspended
    ? { success: false, suspended: true, code: refusalCode, message: message || suspended }
    : { success: false, code: refusalCode, message: message || 'فشلت المزامنة مع الخادم المركزي.' }
}

/** Works without a cached record too, and then gives the default currency and time zone. */
export const describeCompany = (companyId: string, known: CompanyMeta | undefined): LocalCompanyInfo => ({
  companyId,
  ...(known && { companyName: known.name, companyEmail: known.email, phone: known.phone }),
  currency: known?.currency || 'EGP',
  timezone: known?.timezone || 'Africa/Cairo',
})
