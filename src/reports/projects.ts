import { nowUtc } from '../../core/dates.ts'
import { numberOrZero } from '../../core/numbers.ts'
import { textOf } from '../../core/text.ts'
import { newRowId, nextFreeCode } from '../db/codes.ts'
import { db } from '../db/connections.ts'
import { findOwned, requireOwned } from '../db/owned.ts'
import { insertRow } from '../db/rows.ts'
import { Refusal } from '../http/refusal.ts'
import type { RequestData } from '../http/requestFields.ts'
import { dayOf } from './window.ts'

export interface Project {
  id: string
  company_id: string
  code: string
  name: string
  description: string
  customer_id: string | null
  budget: number
  spent: number
  status: string
  start_date: string
  end_date: string | null
  created_at: string
}

/** Latest first. */
export const getProjects = (companyId: string): Project[] =>
  db.all<Project>(
    'SELECT * FROM projects WHERE company_id = ? ORDER BY created_at DESC, rowid DESC',
    companyId,
  )

export function createProject(companyId: string, data: RequestData): Project {
  const name = textOf(data.name)
  if (!name) throw new Refusal('اسم المشروع مطلوب.')
  const customer_id = textOf(data.customer_id) || null
  if (customer_id) requireOwned('customers', companyId, customer_id, 'العميل غير موجود.')
  const id = newRowId('prj_', 'projects', 8)
  const project = {
    id,
    company_id: companyId,
    code: typedCode(companyId, textOf(data.code)) || freeCode(companyId),
    name,
    description: textOf(data.description),
    customer_id,
    budget: numberOrZero(data.budget),
    start_date: dayOf(textOf(data.start_date)) || nowUtc().slice(0, 10),
    end_date: dayOf(textOf(data.end_date)) || null,
  }
  insertRow('projects', project)
  return findOwned('projects', companyId, id) as Project
}

function typedCode(companyId: string, code: string): string {
  if (code && db.get('SELECT 1 FROM projects WHERE company_id = ? AND code = ?', companyId, code))
    throw new Refusal(`كود المشروع (${code}) مستخدم بالفعل.`)
  return code
}

/** Starts after the number of projects and skips codes that are taken. */
function freeCode(companyId: string): string {
  const first = getProjects(companyId).length + 1
  return nextFreeCode({ table: 'projects', companyId, prefix: 'PRJ-', digits: 4, first, fillGaps: true })
}
