import { randomBytes } from 'node:crypto'
import { flag, textOf } from '../../../core/text.ts'
import { requireApproval } from '../../access/approval.ts'
import { auditChange } from '../../audit/changes.ts'
import { auditBy } from '../../audit/recorder.ts'
import { newRowId } from '../../db/codes.ts'
import { db } from '../../db/connections.ts'
import { requireOwned } from '../../db/owned.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import { isReferenced } from '../../db/schema.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { correctAccount } from '../../ledger/chart/guaranteed.ts'
import { dropLinkedAccount, ensureWarehouseSubaccount } from '../../ledger/chart/linked.ts'
import { NEGLIGIBLE_QUANTITY } from '../products/productWarehouses.ts'
import { getWarehouse, type Warehouse, type WarehouseAnswer } from './warehouses.ts'

/** A warehouse as sent by a form. Fields missing from the form are undefined. */
export type WarehouseData = Partial<
  Record<
    | 'code'
    | 'name'
    | 'name_en'
    | 'location'
    | 'branch_id'
    | 'branchId'
    | 'branch_name'
    | 'is_default'
    | 'is_active',
    unknown
  >
>

const DEFAULT_STAYS_ACTIVE = 'لا يمكن تعطيل المستودع الافتراضي للنظام.'
const INACTIVE_IS_NO_DEFAULT = 'المستودع المعطل لا يكون المستودع الافتراضي. أعد تفعيله أولاً.'

/** Tables whose rows are deleted with the warehouse. Rows of other tables that refer to it prevent its deletion. */
const OWNED_TABLES = ['warehouse_stock', 'product_warehouses']

export function createWarehouse(ctx: Ctx, data: WarehouseData): WarehouseAnswer {
  const { companyId } = ctx
  const name = textOf(data.name)
  if (!name) throw new Refusal('اسم المستودع مطلوب.')
  const typedCode = textOf(data.code)
  if (typedCode && isCodeTaken(companyId, typedCode))
    throw new Refusal(`كود المستودع (${typedCode}) مسجل بالفعل.`)

  return db.transaction(() => {
    const count = countWarehouses(companyId)
    const id = newRowId('wh_', 'warehouses')
    const code = typedCode || nextCode(companyId, count + 1)
    const isDefault = flag(data.is_default) ?? Number(count === 0)
    const branch_id = branchOf(companyId, data)
    if (isDefault) clearDefault(companyId)
    insertRow('warehouses', {
      id,
      company_id: companyId,
      branch_id,
      code,
      name,
      location: textOf(data.location),
      is_default: isDefault,
      is_active: flag(data.is_active) ?? 1,
    })
    const account = ensureWarehouseSubaccount(companyId, { id, name_en: textOf(data.name_en) })
    record(ctx, 'CREATE_WAREHOUSE', id, {
      newValues: { code, name: data.name, isDefault, accountId: account?.id ?? null },
    })
    return answer(companyId, id)
  })
}

export function updateWarehouse(ctx: Ctx, id: string, data: WarehouseData): WarehouseAnswer {
  const { companyId } = ctx
  const stored = approvedWarehouse(ctx, 'UPDATE_WAREHOUSE', id)
  const name = data.name === undefined ? stored.name : textOf(data.name)
  if (!name) throw new Refusal('اسم المستودع مطلوب ولا يمكن تركه فارغاً.')
  const code = data.code === undefined ? undefined : editedCode(stored, textOf(data.code))
  const flags = { is_default: flag(data.is_default), is_active: flag(data.is_active) }
  if (flags.is_active === 0 && (flags.is_default ?? stored.is_default))
    throw new Refusal(DEFAULT_STAYS_ACTIVE)
  if (flags.is_default && !(flags.is_active ?? stored.is_active)) throw new Refusal(INACTIVE_IS_NO_DEFAULT)

  const change = { action: 'UPDATE_WAREHOUSE', module: 'INVENTORY', entityType: 'Warehouse', entityId: id }
  return auditChange(ctx, change, () => {
    const branch_id = branchOf(companyId, data)
    if (flags.is_default) clearDefault(companyId)
    const location = data.location === undefined ? undefined : textOf(data.location)
    updateRow('warehouses', id, { code, name, location, branch_id, ...flags })
    // Renames the linked account, or creates it if missing. The English name belongs only to the account, so it is
    // updated separately.
    const name_en = textOf(data.name_en)
    const account = ensureWarehouseSubaccount(companyId, { id, name_en })
    if (account && name_en) correctAccount(account, { name_en })
    return answer(companyId, id)
  })
}

export function toggleWarehouseActive(ctx: Ctx, id: string, isActive: boolean): WarehouseAnswer {
  const action = isActive ? 'ACTIVATE_WAREHOUSE' : 'DEACTIVATE_WAREHOUSE'
  const stored = approvedWarehouse(ctx, action, id)
  if (!isActive && stored.is_default) throw new Refusal(DEFAULT_STAYS_ACTIVE)
  const change = { action, module: 'INVENTORY', entityType: 'Warehouse', entityId: id }
  auditChange(ctx, change, () => updateRow('warehouses', id, { is_active: isActive }))
  return answer(ctx.companyId, id)
}

export function deleteWarehouse(ctx: Ctx, id: string) {
  const { companyId } = ctx
  const { code, name, account_id, is_default } = approvedWarehouse(ctx, 'DELETE_WAREHOUSE', id)
  assertUnused(companyId, id)
  db.transaction(() => {
    if (is_default) makeAnotherDefault(companyId, id)
    for (const table of OWNED_TABLES) db.run(`DELETE FROM ${table} WHERE warehouse_id = ?`, id)
    db.run('DELETE FROM warehouses WHERE id = ?', id)
    const deletedAccountId = dropLinkedAccount(companyId, account_id)?.id ?? null
    record(ctx, 'DELETE_WAREHOUSE', id, { oldValues: { code, name, account_id, deletedAccountId } })
  })
  return { success: true, id, message: 'تم حذف المستودع وحسابه الفرعي المرتبط بأمان.' }
}

function approvedWarehouse(ctx: Ctx, action: string, id: string): Warehouse {
  const stored = requireOwned<Warehouse>('warehouses', ctx.companyId, id, 'المستودع غير موجود.')
  requireApproval(ctx, { action, entityType: 'Warehouse', entityId: id })
  return stored
}

function assertUnused(companyId: string, id: string): void {
  const { total_stock_quantity: held } = answer(companyId, id)
  if (held > NEGLIGIBLE_QUANTITY) {
    throw new Refusal(
      `لا يمكن حذف المستودع لوجود أرصدة مخزنية قائمة فيه (إجمالي الكميات: ${held}). يرجى نقل البضائع أو تصفير الرصيد أولاً. المستودع الذي سُجلت عليه حركات لا يُحذف بعد ذلك، بل يمكن تعطيله فقط.`,
    )
  }
  // Without stock, the warehouse may still have past moves.
  if (isReferenced(db, 'warehouses', id, OWNED_TABLES)) {
    throw new Refusal(
      'لا يمكن حذف المستودع نهائياً لوجود حركات وسجلات تاريخية مسجلة عليه حفاظاً على سلامة السجلات المالية والمخزنية. يمكنك تعطيل/أرشفة المستودع بدلاً من حذفه.',
    )
  }
}

const countWarehouses = (companyId: string): number =>
  db.get<{ count: number }>('SELECT COUNT(*) AS count FROM warehouses WHERE company_id = ?', companyId)
    ?.count ?? 0

/** Compares codes without regard to case and surrounding spaces. */
function isCodeTaken(companyId: string, code: string, exceptId = ''): boolean {
  const others = 'SELECT 1 FROM warehouses WHERE company_id = ? AND LOWER(TRIM(code)) = LOWER(?) AND id <> ?'
  return db.get(others, companyId, code, exceptId) !== undefined
}

function nextCode(companyId: string, first: number): string {
  let number = first
  let code: string
  do code = `WH-${String(number++).padStart(3, '0')}`
  while (isCodeTaken(companyId, code))
  return code
}

function editedCode({ company_id, id }: Warehouse, code: string): string {
  if (!code) throw new Refusal('كود المستودع مطلوب ولا يمكن تركه فارغاً.')
  if (isCodeTaken(company_id, code, id)) throw new Refusal(`كود المستودع (${code}) مستخدم لمستودع آخر.`)
  return code
}

/**
 * The id of the branch given by id or name; null if it was cleared, undefined if the form has no branch. An unknown
 * name creates a branch.
 */
function branchOf(companyId: string, data: WarehouseData): string | null | undefined {
  const sentId = data.branch_id ?? data.branchId
  const name = textOf(data.branch_name)
  if (sentId) return requireOwned<{ id: string }>('branches', companyId, sentId, 'الفرع المحدد غير موجود.').id
  if (name) return findBranch(companyId, name) ?? addBranch(companyId, name)
  return data.branch_id === undefined ? undefined : null
}

/** The name that the form uses for the main branch, even if the branch has another name. */
const MAIN_BRANCH = 'المركز الرئيسي'

function findBranch(companyId: string, name: string): string | undefined {
  const branches = db.all<{ id: string; name: string | null; is_main: number }>(
    'SELECT id, name, is_main FROM branches WHERE company_id = ? ORDER BY created_at, rowid',
    companyId,
  )
  const wanted = name.toLowerCase()
  const named = branches.find((branch) => branch.name?.trim().toLowerCase() === wanted)
  return (named ?? (name === MAIN_BRANCH ? branches.find(({ is_main }) => is_main) : undefined))?.id
}

function addBranch(companyId: string, name: string): string {
  const id = newRowId('br_', 'branches')
  const code = `BR-${randomBytes(2).toString('hex').toUpperCase()}`
  insertRow('branches', { id, company_id: companyId, code, name, is_main: 0, is_active: 1 })
  return id
}

function clearDefault(companyId: string): void {
  db.run(
    "UPDATE warehouses SET is_default = 0, updated_at = datetime('now') WHERE company_id = ? AND is_default = 1",
    companyId,
  )
}

function makeAnotherDefault(companyId: string, fromId: string): void {
  db.run(
    `UPDATE warehouses SET is_default = 1, updated_at = datetime('now') WHERE id =
       (SELECT id FROM warehouses WHERE company_id = ? AND id <> ? AND is_active = 1
        ORDER BY created_at, rowid LIMIT 1)`,
    companyId,
    fromId,
  )
}

function record(
  ctx: Ctx,
  action: string,
  entityId: string,
  values: { oldValues?: object; newValues?: object },
): void {
  auditBy(ctx, { action, module: 'INVENTORY', entityType: 'Warehouse', entityId, ...values })
}

const answer = (companyId: string, id: string) => getWarehouse(companyId, id) as WarehouseAnswer
