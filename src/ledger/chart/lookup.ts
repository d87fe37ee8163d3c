import { CHOOSING_KEYS } from '../../../core/permissions.ts'
import { textOf } from '../../../core/text.ts'
import { hideCosts } from '../../access/hiddenFields.ts'
import type { AnyRow } from '../../db/connection.ts'
import { db } from '../../db/connections.ts'
import type { PermissionKey } from '../../db/permissionCatalogue.ts'
import { identifier } from '../../db/sql.ts'
import type { Ctx } from '../../http/context.ts'
import { type Guard, requireAuth, requirePermission } from '../../http/guards.ts'
import { Refusal } from '../../http/refusal.ts'

interface Lookup {
  table: string
  keys: PermissionKey | readonly PermissionKey[]
  missing: string
  codes: readonly string[]
}

const kind = (table: string, keys: Lookup['keys'], missing: string, codes = ['code']): Lookup => ({
  table,
  keys,
  missing,
  codes,
})

const PRODUCT = kind('products', CHOOSING_KEYS.products, 'كود الصنف / الباركود غير مسجل بالنظام', [
  'sku',
  'barcode',
])

const KINDS = new Map([
  ['product', PRODUCT],
  ['barcode', PRODUCT],
  ['sku', PRODUCT],
  ['customer', kind('customers', 'sales.customer.view', 'كود العميل غير مسجل')],
  ['supplier', kind('suppliers', 'purchasing.supplier.view', 'كود المورد غير مسجل')],
  ['account', kind('accounts', 'accounting.account.view', 'كود الحساب المالي غير مسجل في شجرة الحسابات')],
  ['warehouse', kind('warehouses', 'inventory.warehouse.view', 'كود المستودع غير مسجل')],
  ['employee', kind('employees', 'hr.employee.view', 'كود الموظف غير مسجل')],
  ['bom', kind('boms', 'manufacturing.bom.view', 'كود قائمة المواد (BOM) غير مسجل')],
  ['project', kind('projects', 'projects.project.view', 'كود المشروع غير مسجل')],
])

const kindOf = (type: string): Lookup | undefined => KINDS.get(type.toLowerCase())

/** Requires the right to view the wanted kind of record. */
export const canLookUp: Guard = (ctx) => {
  const wanted = kindOf(ctx.query.type ?? '')
  return wanted ? requirePermission(wanted.keys)(ctx) : requireAuth(ctx)
}

/** Finds a record by code or id, including inactive ones. */
export function lookupEntity(ctx: Ctx): AnyRow {
  const { type = '', query, q } = ctx.query
  const text = textOf(query || q)
  if (!text) throw new Refusal('يرجى إدخال كود أو رمز البحث.')
  const wanted = kindOf(type)
  if (!wanted) throw new Refusal(`نوع البحث (${type}) غير مدعوم.`)

  const { table, codes, missing } = wanted
  const hasCode = codes.map((code) => `LOWER(TRIM(${identifier(code)})) = LOWER(?)`).join(' OR ')
  const found = db.get(
    `SELECT * FROM ${identifier(table)} WHERE company_id = ? AND (${hasCode} OR id = ?)`,
    ctx.companyId,
    ...codes.map(() => text),
    text,
  )
  if (!found) throw new Refusal(missing)
  return hideCosts(ctx, [found])[0] as AnyRow
}
