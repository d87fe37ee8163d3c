import { textOf } from '../../core/text.ts'
import { requireApproval } from '../access/approval.ts'
import { auditBy } from '../audit/recorder.ts'
import { emptyTables } from '../db/companyDeletion.ts'
import { db } from '../db/connections.ts'
import { hasTable } from '../db/schema.ts'
import type { Ctx } from '../http/context.ts'
import { Refusal } from '../http/refusal.ts'
import { dropLinkedAccount } from '../ledger/chart/linked.ts'

/**
 * The tables that a reset empties. A new table with rows of a company belongs either here or to the tables
 * that the reset test expects to stay.
 */
export const OPERATIONAL_TABLES: readonly string[] = [
  'eta_submissions',
  'eta_audit_logs',
  'sales_return_lines',
  'sales_returns',
  'purchase_return_lines',
  'purchase_returns',
  'sales_invoice_lines',
  'sales_invoices',
  'purchase_invoice_lines',
  'purchase_invoices',
  'warehouse_document_items',
  'warehouse_documents',
  'serial_lifecycle_events',
  'product_serials',
  'product_lots',
  'qc_inspections',
  'production_material_issues',
  'production_finished_goods_receipts',
  'production_material_returns',
  'production_scrap_logs',
  'production_cost_variances',
  'production_cost_allocations',
  'production_orders',
  'manufacturing_idempotency_keys',
  'bom_items',
  'boms',
  'purchasing_replenishment_plans',
  'stock_moves',
  'stock_days',
  'stock_fractions',
  'product_costs',
  'entered_costs',
  'warehouse_stock',
  'product_warehouses',
  'sale_cost_changes',
  'inventory_audit_log',
  'expenses',
  'voucher_allocations',
  'erp_payments',
  'journal_lines',
  'journal_entries',
  'account_days',
  'payroll_adjustments',
  'payroll_records',
  'payroll_runs',
  'employee_advance_transactions',
  'employee_advance_installments',
  'employee_advances',
  'employee_salary_components',
  'employee_leave_balances',
  'leave_requests',
  'attendance_audit_logs',
  'attendance_records',
  'hr_compensation_audit_logs',
  'employees',
  'projects',
  'products',
  'customers',
  'suppliers',
]

/** References that the database does not clear by itself in old files. */
const REFERENCES = {
  journal_entries: 'reversal_entry_id',
  warehouse_documents: 'reversal_document_id',
  departments: 'manager_id',
}

/** The accounts of single customers, suppliers and employees. */
const personalAccounts = (companyId: string): string[] =>
  db
    .all<{ id: string }>(
      `SELECT account_id AS id FROM customers WHERE company_id = ?
       UNION SELECT advance_account_id FROM customers WHERE company_id = ?
       UNION SELECT account_id FROM suppliers WHERE company_id = ?
       UNION SELECT account_id FROM employees WHERE company_id = ?`,
      companyId,
      companyId,
      companyId,
      companyId,
    )
    .flatMap(({ id }) => id ?? [])

const PHRASES = ['حذف بيانات العمليات', 'RESET']

/**
 * Deletes the operational data of a company. Its accounts, fiscal years, warehouses, users and settings stay.
 */
export function resetBusinessData(ctx: Ctx): { success: true; message: string } {
  const { companyId, body } = ctx
  const act = { action: 'RESET_BUSINESS_DATA', entityType: 'CompanyData', entityId: companyId }
  requireApproval(ctx, act)
  if (!PHRASES.includes(textOf(body.confirmation ?? body.confirmationPhrase)))
    throw new Refusal('يرجى كتابة نص التأكيد بدقة: "حذف بيانات العمليات" لتنفيذ هذا الإجراء.')
  db.transaction(() => {
    for (const [table, link] of Object.entries(REFERENCES))
      if (hasTable(db, table))
        db.run(`UPDATE ${table} SET ${link} = NULL WHERE company_id = ? AND ${link} IS NOT NULL`, companyId)
    const personal = personalAccounts(companyId)
    emptyTables(db, companyId, OPERATIONAL_TABLES)
    for (const account of personal) dropLinkedAccount(companyId, account)
    db.run('UPDATE accounts SET balance = 0.0 WHERE company_id = ?', companyId)
  })
  auditBy(ctx, { ...act, module: 'SYSTEM' })
  return {
    success: true,
    message: 'تم تفريغ كافة بيانات العمليات والمعاملات بنجاح. النظام الآن بحالة ابتدائية نظيفة بالكامل.',
  }
}
