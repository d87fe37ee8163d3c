/** Finds out whose books a folder contains, before the server opens it. */
import { resolve } from 'node:path'
import { isolateLeftToRight } from '../../core/text.ts'
import { HAS_BOOKS } from '../access/companyCopies.ts'
import { REGISTERED_COMPANY } from '../access/signIn.ts'
import type { Company } from '../access/types.ts'
import { Connection } from '../db/connection.ts'
import { companyDbFile } from '../db/dataLocation.ts'
import { assertNotNewer } from '../db/migrations/engine.ts'
import { hasTable } from '../db/schema.ts'
import { Refusal } from '../http/refusal.ts'
import { userMessageOf } from './errorMessages.ts'
import { existingFolder, folderRefusal, isInUse, usableFolder } from './folder.ts'
import { getSetupStatus } from './status.ts'
import type { ValidDirectory } from './types.ts'

type FoundCompany = Pick<Company, 'id' | 'name'>

/** The company in a folder's database. If there are several, the oldest one. */
function companyIn(folder: string): FoundCompany | undefined {
  const path = companyDbFile(folder)
  if (!path) return undefined
  let file: Connection | undefined
  try {
    file = new Connection(path, [])
    assertNotNewer(file)
    const { length } = ['companies', 'accounts', 'branches'].filter((table) => file && hasTable(file, table))
    if (length < 3) return undefined
    return file.get<FoundCompany>(
      `SELECT id, name FROM companies c WHERE ${REGISTERED_COMPANY} AND ${HAS_BOOKS} ORDER BY datetime(created_at) LIMIT 1`,
    )
  } catch (error) {
    throw folderRefusal(userMessageOf(error))
  } finally {
    file?.close()
  }
}

/** Checks a folder for a setup. The result names the company that it already contains, if there is one. */
export function examineFolder(named: unknown): ValidDirectory {
  assertNotInUse(named)
  const normalizedPath = usableFolder(named)
  const company = companyIn(normalizedPath)
  return { valid: true, normalizedPath, ...(company && { company: { name: company.name } }) }
}

/** Finds the company that a user wants to open again, and its folder. */
export function companyToOpen(named: unknown): { folder: string; company: FoundCompany } {
  if (isActive(named))
    throw folderRefusal('هذا المجلد مفتوح على هذا الخادم بالفعل. سجّل الدخول، أو اختر مجلداً آخر.')
  const folder = existingFolder(named)
  const company = companyIn(folder)
  if (company) return { folder, company }
  throw folderRefusal(
    `لا توجد في هذا المجلد منشأة يمكن فتحها: ${isolateLeftToRight(folder)}. اختر المجلد الذي يحتوي على مجلد "database".`,
  )
}

/** Whether a folder is that of the company that is already open and set up. */
const isActive = (named: unknown): named is string =>
  typeof named === 'string' && isInUse(named) && getSetupStatus().isConfigured

/** A new company must not overwrite the open one. */
export function assertNotInUse(named: unknown): void {
  if (!isActive(named)) return
  const folder = resolve(named)
  throw new Refusal(
    `مسار التخزين المحدد (${folder}) يحتوي بالفعل على قاعدة بيانات نشطة. لحماية بياناتك المحاسبية القائمة ومنع الكتابة فوقها، يرجى اختيار مسار تخزين مختلف للمنشأة الجديدة (مثل: ${folder} 2) أو تسجيل الدخول للمنشأة الحالية.`,
    { status: 409, code: 'COMPANY_EXISTS_IN_PATH' },
  )
}
