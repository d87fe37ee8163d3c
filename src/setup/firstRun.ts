import { assertCompanyOpen } from '../access/companies.ts'
import { REAL_COMPANY, REGISTERED_COMPANY } from '../access/signIn.ts'
import type { Company, SessionUser } from '../access/types.ts'
import { logAudit } from '../audit/recorder.ts'
import { db, hasOwnPlatformFile, mergeLogs } from '../db/connections.ts'
import { companyDbPath, type DataConfig, dataConfigService } from '../db/dataLocation.ts'
import { exchangeDatabase } from '../db/exchange.ts'
import { hasTable } from '../db/schema.ts'
import { runSeed } from '../db/seed.ts'
import { Refusal } from '../http/refusal.ts'
import { completeSetup } from './completion.ts'
import { createCompany, recoverCompany } from './firstCompany.ts'
import { folderRefusal, isInUse, meantFolder, prepareFolder } from './folder.ts'
import { verifySetupPersistence } from './persistence.ts'
import {
  type Caller,
  type CompanyForm,
  type FirstRunForm,
  readFirstRun,
  recordOf,
  type Sent,
} from './requests.ts'
import { getSetupStatus } from './status.ts'
import type { FirstRunResult } from './types.ts'

interface Place {
  dataPath: string
  /** Whether the folder may hold other companies. */
  force: boolean
}

/**
 * Sets up a company in a folder, which this server works for from then on. The database is swapped under everybody
 * who is at work, so none of this may wait: no other request gets a turn before the answer. If anything fails, the
 * server goes on with the database and the configuration that it had.
 */
export function completeFirstRun(sent: Sent, caller: Caller): FirstRunResult {
  const folder = meantFolder(recordOf(sent.storage).dataPath)
  assertNotInUse(folder)
  const form = readFirstRun(sent)
  const place = { dataPath: prepareFolder(folder), force: sent.force === true }
  const before = { file: db.getActivePath(), config: dataConfigService.config }
  try {
    return setUp(form, place, caller)
  } catch (error) {
    returnTo(before)
    if (error instanceof Refusal) throw error
    console.error('[Setup] The first run has failed:', error)
    // A full disk or a file that is no database: whoever chose the folder has to know.
    throw new Refusal((error as Error).message)
  }
}

/** The company that people are at work in is not set up once more. */
function assertNotInUse(folder: unknown): void {
  if (typeof folder !== 'string' || !isInUse(folder) || !getSetupStatus().isConfigured) return
  throw new Refusal(
    `مسار التخزين المحدد (${folder}) يحتوي بالفعل على قاعدة بيانات نشطة. لحماية بياناتك المحاسبية القائمة ومنع الكتابة فوقها، يرجى اختيار مسار تخزين مختلف للمنشأة الجديدة (مثل: ${folder} 2) أو تسجيل الدخول للمنشأة الحالية.`,
    { status: 409, code: 'COMPANY_EXISTS_IN_PATH' },
  )
}

function setUp(form: FirstRunForm, { dataPath, force }: Place, caller: Caller): FirstRunResult {
  const known = exchangeDatabase(() => {
    openFile(dataPath)
    return hasTable(db, 'companies') ? findCompany(form.company, dataPath, force) : undefined
  })
  runSeed()
  const { companyId, userId } = known ? recoverCompany(known, form) : createCompany(form)
  const { password } = form.admin
  verifySetupPersistence({ dbPath: db.getActivePath(), companyId, userId, plainPassword: password })

  const company = db.get<Company>('SELECT * FROM companies WHERE id = ?', companyId) as Company
  const administrator = db.get<SessionUser>('SELECT * FROM users WHERE id = ?', userId) as SessionUser
  const completed = completeSetup({ company, administrator, dataPath }, caller)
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
  mergeLogs()
  return {
    success: true,
    verified: true,
    recovered: known !== undefined,
    message: `تم إعداد منشأة (${company.name}) وفتح بيئة العمل بنجاح.`,
    ...completed,
    user: { ...completed.user, role: 'مدير الشركة (Company Admin)' },
  }
}

/** Once a company has a file of its own, the program's file only knows who belongs to it, and nothing of its books. */
function openFile(dataPath: string): void {
  const hadOwnFile = hasOwnPlatformFile()
  db.switchPath(companyDbPath(dataPath))
  if (hadOwnFile && !hasOwnPlatformFile())
    throw folderRefusal(`هذا المجلد خاص بالبرنامج نفسه. يرجى اختيار مجلد مستقل لبيانات المنشأة: ${dataPath}`)
}

/** The company of a folder's database that a form means. A folder that holds only others is left alone. */
function findCompany({ name, email }: CompanyForm, dataPath: string, force: boolean): Company | undefined {
  const known = db.get<Company>(
    `SELECT * FROM companies c WHERE ${REGISTERED_COMPANY} AND (email = ? COLLATE NOCASE OR TRIM(name) = ?)
     ORDER BY email = ? COLLATE NOCASE DESC LIMIT 1`,
    email,
    name,
    email,
  )
  if (known) assertCompanyOpen(known)
  const other = db.get<{ name: string }>(`SELECT name FROM companies c WHERE ${REAL_COMPANY} LIMIT 1`)
  if (known || force || !other) return known
  throw new Refusal(
    `[خطوة 2: حماية البيانات] مسار التخزين المحدد (${dataPath}) يحتوي بالفعل على قاعدة بيانات نشطة لمنشأة أخرى (${other.name}). لحماية بياناتك المحاسبية القائمة ومنع الكتابة فوقها، يرجى اختيار مسار تخزين مختلف للمنشأة الجديدة (مثل: ${dataPath} 2).`,
  )
}

function returnTo({ file, config }: { file: string; config: DataConfig }): void {
  if (dataConfigService.config !== config) {
    dataConfigService.config = config
    dataConfigService.saveConfig()
  }
  try {
    if (db.getActivePath() !== file) db.switchPath(file)
  } catch (error) {
    console.error('[Setup] The previous database could not be opened again:', error)
  }
}
