import { textOf } from '../../core/text.ts'
import { auditBy } from '../audit/recorder.ts'
import { newRowId } from '../db/codes.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import type { Ctx } from '../http/context.ts'
import { Refusal } from '../http/refusal.ts'
import type { RequestData } from '../http/requestFields.ts'

export interface Branch {
  id: string
  company_id: string
  code: string
  name: string
  address: string | null
  phone: string | null
  is_main: number
  is_active: number
  created_at: string
  updated_at: string
}

/** The main branch comes first. */
export function getBranches(companyId: string): Branch[] {
  return db.all<Branch>('SELECT * FROM branches WHERE company_id = ? ORDER BY is_main DESC, name', companyId)
}

export function createBranch(ctx: Ctx, data: RequestData) {
  const code = textOf(data.code)
  const name = textOf(data.name)
  if (!code) throw new Refusal('كود الفرع مطلوب.')
  if (!name) throw new Refusal('اسم الفرع مطلوب.')
  const id = newRowId('br_', 'branches', 8)
  insertRow('branches', {
    id,
    company_id: ctx.companyId,
    code,
    name,
    address: textOf(data.address),
    phone: textOf(data.phone),
    is_main: 0,
    is_active: 1,
  })
  auditBy(ctx, {
    action: 'CREATE_BRANCH',
    module: 'SETTINGS',
    entityType: 'Branch',
    entityId: id,
    newValues: { code, name },
  })
  return { id, code, name }
}
