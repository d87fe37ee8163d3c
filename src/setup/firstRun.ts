import { assertCompanyOpen } from '../access/companies.ts'
import { REAL_COMPANY, REGISTERED_COMPANY } from '../access/signIn.ts'
import type { Company, SessionUser } from '../access/types.ts'
import { logAudit } from '../audit/recorder.ts'
import { db, hasOwnPlatformFile } from '../db/connections.ts'
import { companyDbPath } from '../db/dataLocation.ts'
import { replaceCompanyDatabase } from '../db/exchange.ts'
import { hasTable } from '../db/schema.ts'
import { runSeed } from '../db/seed.ts'
import { Refusal } from '../http/refusal.ts'
import type { RequestData } from '../http/requestFields.ts'
import { completeSetup } from './completion.ts'
import { assertNotInUse } from './existingCompany.ts'
import { createCompany, recoverCompany } from './firstCompany.ts'
import { folderOrDefault, folderRefusal, prepareFolder } from './folder.ts'
import { verifySetupPersistence } from './persistence.ts'
import {
  type Caller,
  type CompanyForm,
  type FirstRunForm,
  fieldCode,
  readFirstRun,
  recordOf,
} from './requests.ts'
import { restoreServerOnFailure } from './restoreServerOnFailure.ts'
import type { FirstRunResult } from './types.ts'

interface SetupTarget {
  dataPath: string
  /** Whether the folder may contain other companies. */
  force: boolean
}

/** Sets up a company in a folder, and makes the server work for it from then on. */
export function completeFirstRun(sent: RequestData, caller: Caller): FirstRunResult {
  const folder = folderOrDefault(recordOf(sent.storage).dataPath)
  assertNotInUse(folder)
  const form = readFirstRun(sent)
  const target = { dataPath: prepareFolder(folder), force: sent.force === true }
  return restoreServerOnFailure(() => setUp(form, target, caller))
}

function setUp(form: FirstRunForm, { dataPath, force }: SetupTarget, caller: Caller): FirstRunResult {
  const existingCompany = replaceCompanyDatabase(() => {
    openFile(dataPath)
    return hasTable(db, 'companies') ? findCompany(form.company, dataPath, force) : undefined
  })
  runSeed()
  const { companyId, userId } = existingCompany ? recoverCompany(existingCompany, form) : createCompany(form)
  const { password } = form.admin
  verifySetupPersistence({ dbPath: db.getActivePath(), companyId, userId, plainPassword: password })

  const company = db.get<Company>('SELECT * FROM companies WHERE id = ?', companyId) as Company
  const administrator = db.get<SessionUser>('SELECT * FROM users WHERE id = ?', userId) as SessionUser
  const completed = completeSetup({ company, administrator }, caller)
  logAudit({
    companyId,
    userId,
    userName: administrator.name,
    action: 'FIRST_RUN_WIZARD_COMPLETED',
    module: 'SYSTEM',
    entityType: 'Company',
    entityId: companyId,
    newValues: { companyName: company.name, currency: company.currency, dataPath, verified: true },
    ...caller,
  })
  return {
    success: true,
    verified: true,
    recovered: existingCompany !== undefined,
    message: `تم إعداد منشأة (${company.name}) وفتح بيئة العمل بنجاح.`,
    ...completed,
    user: { ...completed.user, role: 'مدير الشركة (Company Admin)' },
  }
}

/**
 * Refuses the program's own folder if the platform has a separate file, because that file only lists
 * companies and users, and has no books.
 */
function openFile(dataPath: string): void {
  const hadOwnFile = hasOwnPlatformFile()
  db.switchPath(companyDbPath(dataPath))
  if (hadOwnFile && !hasOwnPlatformFile())
    throw folderRefusal(`هذا المجلد خاص بالبرنامج نفسه. يرجى اختيار مجلد مستقل لبيانات المنشأة: ${dataPath}`)
}

/**
 * Finds the company of the form in the folder's database. Throws if the folder contains only other companies,
 * unless `force` is set.
 */
function findCompany({ name, email }: CompanyForm, dataPath: string, force: boolean): Company | undefined {
  const existing = db.get<Company>(
    `SELECT * FROM companies c WHERE ${REGISTERED_COMPANY} AND (email = ? COLLATE NOCASE OR TRIM(name) = ?)
     ORDER BY email = ? COLLATE NOCASE DESC LIMIT 1`,
    email,
    name,
    email,
  )
  if (existing) assertCompanyOpen(existing)
  const other = db.get<{ name: string }>(`SELECT name FROM companies c WHERE ${REAL_COMPANY} LIMIT 1`)
  if (existing || force || !other) return existing
  throw new Refusal(
    `[خطوة 2: حماية البيانات] مسار التخزين المحدد (${dataPath}) يحتوي بالفعل على قاعدة بيانات نشطة لمنشأة أخرى (${other.name}). لحماية بياناتك المحاسبية القائمة ومنع الكتابة فوقها، يرجى اختيار مسار تخزين مختلف للمنشأة الجديدة (مثل: ${dataPath} 2).`,
    { code: fieldCode('storage.dataPath') },
  )
}
