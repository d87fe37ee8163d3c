import { randomUUID } from 'node:crypto'
import { ITEM_TYPES } from '../../../core/choices.ts'
import { textOf } from '../../../core/text.ts'
import { unitName } from '../../../core/units.ts'
import { requireApproval } from '../../access/approval.ts'
import { auditChange } from '../../audit/changes.ts'
import { auditBy } from '../../audit/recorder.ts'
import { db } from '../../db/connections.ts'
import { requireOwned } from '../../db/owned.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import { isReferenced } from '../../db/schema.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { logInventoryAudit } from '../../stock/inventoryAudit.ts'
import { recordEvent } from '../audit.ts'
import { type Bom, newRecordId } from '../records.ts'
import { type BomLine, type BomView, getBom } from './bills.ts'
import { detectCircularBOM } from './circularity.ts'
import { type BomCostSyncResult, MISSING_BILL, syncBomCostToProduct, syncNewestBill } from './costSync.ts'
import { readBill } from './form.ts'

/**
 * `costSync` says whether the bill's cost was copied to the product; null if no bill of the product is
 * active.
 */
export type WrittenBom = BomView & { costSync: BomCostSyncResult | null }

type Lines = ReturnType<typeof readBill>['lines']

export function createBom(ctx: Ctx, data: RequestData): WrittenBom {
  const { companyId } = ctx
  const { header, lines } = readBill(companyId, data)
  const { finished_product_id: finishedProductId, name, version } = header
  detectCircularBOM(companyId, finishedProductId, [...lines])
  const typed = textOf(data.code)
  if (isCodeTaken(companyId, typed)) throw new Refusal(`كود قائمة المواد (BOM) "${typed}" مستخدم بالفعل.`)
  const code = typed || newCode(companyId)

  const id = newRecordId('boms')
  const costSync = db.transaction(() => {
    insertRow('boms', { id, company_id: companyId, code, status: 'APPROVED', ...header })
    insertLines(id, lines)
    const costSync = header.is_active ? syncBomCostToProduct(ctx, id) : null
    const details = { code, name, version, finishedProductId, itemsCount: lines.length, costSync }
    recordEvent(ctx, 'BOM_CREATE', 'bom', id, details)
    return costSync
  })
  return withCostSync(companyId, id, costSync)
}

/** Replaces all components. Other fields missing from the request stay. */
export function updateBom(ctx: Ctx, id: string, data: RequestData): WrittenBom {
  const { companyId } = ctx
  const stored = approvedBill(ctx, 'UPDATE_BOM', id)
  const { header, lines } = readBill(companyId, data, stored)
  const { finished_product_id: productId, name, version } = header
  const code = textOf(data.code) || stored.code
  if (code !== stored.code && isCodeTaken(companyId, code))
    throw new Refusal(`كود شجرة المنتج "${code}" مستخدم بالفعل.`)
  detectCircularBOM(companyId, productId, [...lines], id)

  const change = {
    action: 'BOM_UPDATE',
    module: 'MANUFACTURING',
    entityType: 'bom',
    entityId: id,
    readRelated: () => ({ items: getBom(companyId, id)?.items.map(lineText) }),
  }
  const costSync = auditChange(ctx, change, () => {
    updateRow('boms', id, { code, ...header })
    db.run('DELETE FROM bom_items WHERE bom_id = ?', id)
    insertLines(id, lines)
    const costSync = header.is_active ? syncBomCostToProduct(ctx, id) : syncNewestBill(ctx, productId)
    logInventoryAudit(ctx, 'BOM_UPDATE', 'bom', id, {
      code,
      name,
      version,
      itemsCount: lines.length,
      costSync,
    })
    return costSync
  })
  return withCostSync(companyId, id, costSync)
}

function lineText(line: BomLine): string {
  const { raw_material_sku, raw_material_name, quantity, unit, scrap_percentage, item_category, notes } = line
  const name = [raw_material_sku, raw_material_name].filter(Boolean).join(' - ')
  const packaging = item_category === 'PACKAGING' ? ` - ${ITEM_TYPES.PACKAGING}` : ''
  return `${name}: ${quantity} ${unitName(unit)} (هالك ${scrap_percentage}%)${packaging}${notes ? ` - ${notes}` : ''}`
}

/** Activates a bill, which deactivates the product's other bills, or deactivates it. */
export function toggleBomActive(ctx: Ctx, id: string) {
  const { code, is_active: wasActive, finished_product_id } = approvedBill(ctx, 'TOGGLE_BOM_ACTIVE', id)
  const is_active = wasActive ? 0 : 1
  const costSync = db.transaction(() => {
    updateRow('boms', id, { is_active })
    const costSync = is_active ? syncBomCostToProduct(ctx, id) : syncNewestBill(ctx, finished_product_id)
    recordEvent(ctx, 'BOM_STATUS_CHANGE', 'bom', id, { code, is_active, costSync })
    return costSync
  })
  const done = costSync?.synchronized
    ? 'تم تفعيل قائمة المواد ومزامنة تكلفة المنتج بنجاح.'
    : 'تم تفعيل قائمة المواد بنجاح.'
  const message = is_active ? done : 'تم تعطيل قائمة المواد بنجاح.'
  return { success: true, id, code, is_active, costSync, message }
}

/** Refuses if production orders use the bill, because they cannot be read without it. */
export function deleteBom(ctx: Ctx, id: string) {
  const { code } = approvedBill(ctx, 'DELETE_BOM', id)
  if (isReferenced(db, 'boms', id, ['bom_items']))
    throw new Refusal(
      `لا يمكن حذف قائمة المواد "${code}" لارتباطها بأوامر إنتاج. يمكنك تعطيلها بدلاً من حذفها.`,
    )
  db.transaction(() => {
    // Record before deleting, because the audit row takes the bill's name from the table.
    auditBy(ctx, { action: 'DELETE_BOM', module: 'MANUFACTURING', entityType: 'Bom', entityId: id })
    db.run('DELETE FROM boms WHERE id = ?', id)
  })
  return { success: true, id, message: 'تم حذف قائمة المواد بنجاح.' }
}

function approvedBill(ctx: Ctx, action: string, id: string): Bom {
  requireApproval(ctx, { action, entityType: 'Bom', entityId: id })
  return requireOwned<Bom>('boms', ctx.companyId, id, MISSING_BILL)
}

function insertLines(bomId: string, lines: Lines): void {
  for (const line of lines) insertRow('bom_items', { id: newRecordId('bom_items'), bom_id: bomId, ...line })
}

const withCostSync = (companyId: string, id: string, costSync: BomCostSyncResult | null): WrittenBom => ({
  ...(getBom(companyId, id) as BomView),
  costSync,
})

const isCodeTaken = (companyId: string, code: string): boolean =>
  db.get('SELECT 1 FROM boms WHERE company_id = ? AND code = ?', companyId, code) !== undefined

/** The number of bills plus one. If that code is in use, it gets a random suffix. */
function newCode(companyId: string): string {
  const bills = db.get<{ count: number }>(
    'SELECT COUNT(*) AS count FROM boms WHERE company_id = ?',
    companyId,
  )
  const code = `BOM-${String((bills?.count ?? 0) + 1).padStart(4, '0')}`
  let free = code
  while (isCodeTaken(companyId, free)) free = `${code}-${randomUUID().slice(0, 4).toUpperCase()}`
  return free
}
