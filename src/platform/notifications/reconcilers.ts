import { addDays } from '../../../core/dates.ts'
import { differenceSinceRestore, isBinding } from '../../../core/einvoicing.ts'
import { UNPAID_INVOICE } from '../../../core/invoiceStates.ts'
import { round, safeAdd } from '../../../core/numbers.ts'
import { companyToday, getCompanyLocalizationConfig } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { updateRow } from '../../db/rows.ts'
import { hasTable } from '../../db/schema.ts'
import { inList } from '../../db/sql.ts'
import { environmentInForce } from '../../einvoice/settings.ts'
import { getActiveFiscalYearRecord } from '../../ledger/fiscal/context.ts'
import { debtsOf } from '../../ledger/fiscal/earlierYears.ts'
import { quantitiesLeftBehind } from '../../stock/leftBehind.ts'
import { KEEPS_STOCK } from '../../stock/products/lowStock.ts'
import { currentStockSql } from '../../stock/reading.ts'
import { createNotification, resolveByDedupKey } from './notifications.ts'

/*
 * Each condition that needs attention, such as an overdue invoice, has one notification as long as it lasts.
 * The functions here compute which conditions hold, then add, update and delete notifications accordingly.
 */

const KINDS = {
  LOW_STOCK: { type: 'INVENTORY', priority: 'HIGH', module: 'inventory', link: '#/inventory/stock' },
  AR_OVERDUE: { type: 'RECEIVABLE', priority: 'HIGH', module: 'sales', link: '#/sales' },
  AR_DUE_SOON: { type: 'RECEIVABLE', priority: 'NORMAL', module: 'sales', link: '#/sales' },
  ETA_UNSENT: { type: 'RECEIVABLE', priority: 'HIGH', module: 'sales', link: '#/sales' },
  ETA_DIFFERENT: { type: 'RECEIVABLE', priority: 'HIGH', module: 'sales', link: '#/sales' },
  AP_OVERDUE: { type: 'PAYABLE', priority: 'HIGH', module: 'purchasing', link: '#/purchasing' },
  AP_DUE_SOON: { type: 'PAYABLE', priority: 'NORMAL', module: 'purchasing', link: '#/purchasing' },
  GL_DRAFT: { type: 'ACCOUNTING', priority: 'NORMAL', module: 'accounting', link: '#/accounting/journal' },
  LEAVE_PENDING: { type: 'HR', priority: 'NORMAL', module: 'hr', link: '#/hr' },
} as const

type Kind = keyof typeof KINDS

interface Notice {
  kind: Kind
  recordId: string
  title: string
  message: string
}

/**
 * The most notifications that one run creates; the next runs add the others. Thousands of products may be out
 * of stock before the first goods arrive, and other requests should not wait for all their notifications.
 */
const MAX_NEW_PER_RUN = 500

const DAY_MS = 86_400_000

/**
 * Creates the notifications that are due, and deletes those of these kinds that no longer are. The text of the remaining
 * ones is updated, because it contains amounts and quantities. Notifications that were read stay read.
 */
function reconcile(companyId: string, kinds: readonly Kind[], due: readonly Notice[]): void {
  const wanted = new Map(due.map((notice) => [`${notice.kind}_${notice.recordId}`, notice]))
  const existing = new Map(kinds.flatMap((kind) => existingOf(companyId, kind)))
  const cleared = [...existing.keys()].filter((key) => !wanted.has(key))
  const added = [...wanted].filter(([key]) => !existing.has(key)).slice(0, MAX_NEW_PER_RUN)
  const changed = [...wanted].flatMap(([key, { title, message }]) => {
    const old = existing.get(key)
    return old && (old.title !== title || old.message !== message) ? { id: old.id, title, message } : []
  })
  if (cleared.length + added.length + changed.length === 0) return

  db.transaction(() => {
    resolveByDedupKey(companyId, ...cleared)
    for (const { id, ...text } of changed) updateRow('notifications', id, text)
    for (const [dedupKey, { kind, ...notice }] of added)
      createNotification({ companyId, dedupKey, ...KINDS[kind], ...notice })
  })
}

type Existing = Pick<Notice, 'title' | 'message'> & { id: string }

function existingOf(companyId: string, kind: Kind): [dedupKey: string, Existing][] {
  const rows = db.all<Existing & { dedup_key: string }>(
    `SELECT id, title, message, dedup_key FROM notifications WHERE company_id = ? AND dedup_key GLOB '${kind}_*'`,
    companyId,
  )
  return rows.map(({ dedup_key, ...notification }) => [dedup_key, notification])
}

export function reconcileLowStock(companyId: string): void {
  const held = currentStockSql(companyId, { product: 'products.id', storedTotal: 'stock_quantity' })
  const products = db.all<{ id: string; name: string; sku: string | null; quantity: number; least: number }>(
    `WITH measured AS MATERIALIZED (
       SELECT id, name, sku, ${held.sql} AS quantity,
         MAX(0, COALESCE(min_quantity, 0), COALESCE(reorder_point, 0)) AS least
       FROM products WHERE company_id = ? AND is_active = 1 AND ${KEEPS_STOCK})
     SELECT * FROM measured WHERE quantity <= least`,
    ...held.params,
    companyId,
  )
  const left = quantitiesLeftBehind(
    companyId,
    products.map(({ id }) => id),
  )
  const lowProducts = products.filter(({ id, quantity, least }) => quantity + (left.get(id) ?? 0) <= least)
  const notices = lowProducts.map(({ id, name, sku, quantity, least }): Notice => {
    const old = left.get(id) ?? 0
    const leftBehindNote = old > 0 ? ` (منه ${plainNumber(old)} من السنة السابقة لم يُدخل بعد)` : ''
    const limit = least > 0 ? `حد الطلب الأدنى (${plainNumber(least)})` : 'الرصيد الصفري (0)'
    return {
      kind: 'LOW_STOCK',
      recordId: id,
      title: `تنبيه انخفاض المخزون: ${name}`,
      message: `وصل رصيد الصنف "${name}" (كود: ${sku || id}) إلى ${plainNumber(quantity + old)}${leftBehindNote} وهو ما يقل عن أو يساوي ${limit}.`,
    }
  })
  reconcile(companyId, ['LOW_STOCK'], notices)
}

/** An invoice is announced this many days before its due date. */
const NOTICE_DAYS = 3

interface Dues {
  table: 'sales_invoices' | 'purchase_invoices'
  party: 'customer' | 'supplier'
  partyWord: string
  overdue: DueWords
  soon: DueWords
}

interface DueWords {
  kind: Kind
  title: string
  remaining: string
  due: string
}

const RECEIVABLES: Dues = {
  table: 'sales_invoices',
  party: 'customer',
  partyWord: 'عميل',
  overdue: {
    kind: 'AR_OVERDUE',
    title: 'فاتورة مبيعات مستحقة متأخرة',
    remaining: 'بمبلغ متبقي',
    due: 'تجاوزت تاريخ الاستحقاق',
  },
  soon: {
    kind: 'AR_DUE_SOON',
    title: 'فاتورة مبيعات تقترب من موعد الاستحقاق',
    remaining: 'بمبلغ',
    due: 'تستحق خلال 3 أيام بتاريخ',
  },
}

const PAYABLES: Dues = {
  table: 'purchase_invoices',
  party: 'supplier',
  partyWord: 'مورد',
  overdue: {
    kind: 'AP_OVERDUE',
    title: 'فاتورة مشتريات مستحقة السداد متأخرة',
    remaining: 'بمبلغ متبقي',
    due: 'تجاوزت موعد السداد المحدد',
  },
  soon: {
    kind: 'AP_DUE_SOON',
    title: 'فاتورة مشتريات تقترب من موعد السداد',
    remaining: 'بمبلغ',
    due: 'تستحق السداد بتاريخ',
  },
}

export const reconcileReceivables = (companyId: string): void => reconcileDues(companyId, RECEIVABLES)
export const reconcilePayables = (companyId: string): void => reconcileDues(companyId, PAYABLES)

interface DueInvoice {
  id: string
  number: string
  party_id: string | null
  party: string | null
  due_date: string
  remaining: number
}

function reconcileDues(companyId: string, { table, party, partyWord, overdue, soon }: Dues): void {
  const { currency } = getCompanyLocalizationConfig(companyId)
  const today = companyToday(companyId)
  const unpaid = inList('status', UNPAID_INVOICE)
  const due = db.all<DueInvoice>(
    `SELECT id, invoice_number AS number, ${party}_id AS party_id, ${party}_name AS party, due_date,
       remaining_amount AS remaining
     FROM ${table}
     WHERE company_id = ? AND ${unpaid.sql} AND remaining_amount > 0 AND due_date > '' AND due_date <= ?
     ORDER BY due_date, rowid`,
    companyId,
    ...unpaid.params,
    addDays(today, NOTICE_DAYS),
  )
  const notices = limitToDebt(companyId, party, due).map((invoice): Notice => {
    const { kind, title, remaining, due } = invoice.due_date < today ? overdue : soon
    const owed = `${remaining} ${plainNumber(invoice.remaining)} ${currency}`
    return {
      kind,
      recordId: invoice.id,
      title: `${title}: ${invoice.number}`,
      message: `فاتورة ال${partyWord} "${invoice.party || partyWord}" رقم ${invoice.number} ${owed} ${due} (${invoice.due_date}).`,
    }
  })
  reconcile(companyId, [overdue.kind, soon.kind], notices)
}

/**
 * Reports scheduled e-invoices that have not arrived, because the latest submission was rejected or is a day
 * overdue, and filed invoices that differ from their submission since a restore.
 */
export function reconcileFilings(companyId: string): void {
  const unsent = db.all<{ id: string; number: string }>(
    `SELECT invoice.id, invoice_number AS number
     FROM eta_submissions submission JOIN sales_invoices invoice ON invoice.id = submission.invoice_id
     WHERE +submission.company_id = ? AND invoice.status NOT IN ('VOID', 'CANCELLED')
       AND submission.status IN ('REJECTED', 'QUEUED') AND scheduled_at < IIF(submission.status = 'QUEUED', ?, '~')
       AND submission.rowid = (SELECT rowid FROM eta_submissions WHERE invoice_id = invoice.id
         ORDER BY created_at DESC, rowid DESC LIMIT 1)`,
    companyId,
    new Date(Date.now() - DAY_MS).toISOString(),
  )
  const notices = unsent.map(
    ({ id, number }): Notice => ({
      kind: 'ETA_UNSENT',
      recordId: id,
      title: `فاتورة مجدولة لم تُرسل لمصلحة الضرائب: ${number}`,
      message: `حان موعد إرسال الفاتورة رقم ${number} لمصلحة الضرائب ولم يكتمل إرسالها. افتح «الضرائب» أمام الفاتورة لمعرفة السبب.`,
    }),
  )
  reconcile(companyId, ['ETA_UNSENT', 'ETA_DIFFERENT'], [...notices, ...filedDifferently(companyId)])
}

/** Filed invoices that a restore has brought back in an earlier state. */
function filedDifferently(companyId: string): Notice[] {
  const restored = db.all<{
    id: string
    number: string
    isDraft: number
    status: string
    restored_as: string
    environment: string
  }>(
    `SELECT invoice.id, invoice_number AS number, invoice.status = 'DRAFT' AS isDraft, submission.status, restored_as,
       environment
     FROM eta_submissions submission JOIN sales_invoices invoice ON invoice.id = invoice_id
     WHERE submission.company_id = ? AND restored_as IS NOT NULL`,
    companyId,
  )
  const environment = environmentInForce(companyId)
  return restored.flatMap((submission) => {
    const { id, number, isDraft } = submission
    const message = differenceSinceRestore(submission, isDraft === 1)
    if (!message || !isBinding(submission, environment)) return []
    const title = `فاتورة تختلف عن المرسلة لمصلحة الضرائب: ${number}`
    return [{ kind: 'ETA_DIFFERENT', recordId: id, title, message }]
  })
}

/**
 * Limits the amounts to what each party owes. A party with a credit balance owes less than the sum of its
 * invoices; the difference is taken from the invoices that are due last. Invoices of which nothing is owed
 * are dropped.
 */
function limitToDebt(companyId: string, party: Dues['party'], invoices: readonly DueInvoice[]): DueInvoice[] {
  const year = getActiveFiscalYearRecord(companyId)
  const partyIds = invoices.flatMap(({ party_id }) => party_id ?? [])
  if (!year || partyIds.length === 0) return [...invoices]
  const debts = debtsOf(year, party, partyIds)
  const limitToOwed = (invoice: DueInvoice): DueInvoice => {
    const { party_id: id } = invoice
    if (!id) return invoice
    const owed = debts.get(id) ?? 0
    const remaining = Math.min(invoice.remaining, owed)
    debts.set(id, safeAdd(owed, -remaining))
    return { ...invoice, remaining }
  }
  return invoices.map(limitToOwed).filter(({ remaining }) => remaining > 0)
}

export function reconcileAccounting(companyId: string): void {
  const drafts = db.all<{ id: string; number: string | null; description: string | null }>(
    `SELECT id, entry_number AS number, description FROM journal_entries
     WHERE company_id = ? AND status = 'DRAFT'`,
    companyId,
  )
  const notices = drafts.map(
    ({ id, number, description }): Notice => ({
      kind: 'GL_DRAFT',
      recordId: id,
      title: `قيد يومية بانتظار الاعتماد والترحيل: ${number || id}`,
      message: `القيد المحاسبي (${description || number || 'مسودة قيد'}) مسجل كمسودة ويحتاج إلى مراجعة واعتماد وترحيل للحسابات.`,
    }),
  )
  reconcile(companyId, ['GL_DRAFT'], notices)
}

interface WaitingLeave {
  id: string
  employee: string
  type: string | null
  days_count: number | null
  start_date: string | null
}

export function reconcileHR(companyId: string): void {
  // The table is missing in a file whose later migrations have failed.
  if (!hasTable(db, 'leave_requests')) return
  const requests = db.all<WaitingLeave>(
    `SELECT leave.id, TRIM(CONCAT_WS(' ', employee.first_name, employee.last_name)) AS employee, type.name AS type,
       leave.days_count, leave.start_date
     FROM leave_requests leave
     LEFT JOIN employees employee ON employee.id = leave.employee_id
     LEFT JOIN leave_types type ON type.id = leave.leave_type_id
     WHERE leave.company_id = ? AND leave.status IN ('PENDING', 'SUBMITTED')`,
    companyId,
  )
  const notices = requests.map(({ id, employee, type, days_count, start_date }): Notice => {
    const name = employee || 'موظف'
    return {
      kind: 'LEAVE_PENDING',
      recordId: id,
      title: `طلب إجازة بانتظار الاعتماد: ${name}`,
      message: `قدم الموظف (${name}) طلب إجازة ${type || 'اعتيادية'} لمدة ${plainNumber(days_count || 1)} يوم تبدأ من ${start_date ?? ''}.`,
    }
  })
  reconcile(companyId, ['LEAVE_PENDING'], notices)
}

/** Without trailing zeros and rounding errors of earlier sums. */
const plainNumber = (number: number): string => String(round(number, 4))
