import { plainCode } from './dictionary.ts'
import { firstOf, type Values } from './values.ts'

/** A kind of record that audit rows refer to: its table, and the columns that identify a record for users. */
export interface EntityKind {
  /**
   * The names of the kind in audit rows, in the form of `plainCode`. Like all lists here, they are separated
   * by blanks.
   */
  types: string
  /** Further names that are recognised only when a row is written, or only when one is displayed. */
  typesWritten?: string
  typesShown?: string
  table: string
  /** Columns of the name and of the business code. The first one with a value is used. */
  name: string
  code: string
  /** Columns with the status of the record. */
  state: string
  /** The column with the id of the company that owns the record. */
  owner: string
  /** A label for records without a name. The code follows it. */
  numbered?: string
  /** Stands before the name in new audit rows. */
  prefix?: string
  /** Prefixes of the record ids. */
  ids: string
  /** The text for a value that refers to the record, if it is not the usual name and code. */
  mention?: (name: string | undefined, code: string | undefined) => string | undefined
  /** Shown if the record no longer exists. */
  missing: string
}

type Differences = Partial<EntityKind> & Pick<EntityKind, 'types' | 'table' | 'ids' | 'missing'>

const DEFAULTS = { name: 'name', code: 'code', state: 'is_active', owner: 'company_id' }
const DOCUMENT = { name: '', state: 'status' }
const byName = (name?: string): string | undefined => name

const KINDS: readonly Differences[] = [
  { types: 'customer customers', table: 'customers', ids: 'cust_', missing: 'عميل مسجل' },
  { types: 'supplier suppliers', table: 'suppliers', ids: 'sup_ supp_', missing: 'مورد مسجل' },
  {
    types: 'product products',
    table: 'products',
    code: 'sku barcode',
    ids: 'prd_ prod_',
    missing: 'منتج مسجل بالنظام',
  },
  { types: 'warehouse warehouses', table: 'warehouses', ids: 'wh_', missing: 'مستودع مسجل' },
  { types: 'branch branches', table: 'branches', mention: byName, ids: 'br_', missing: 'فرع معتمد' },
  {
    types: 'account accounts chartofaccounts',
    table: 'accounts',
    name: 'name_ar name_en',
    ids: 'acc_',
    missing: 'حساب مالي مسجل',
  },
  {
    types: 'journalentry',
    typesShown: 'journalentries',
    table: 'journal_entries',
    name: 'description',
    code: 'entry_number',
    state: 'status',
    numbered: 'قيد يومية',
    prefix: 'قيد يومية: ',
    mention: (_, code) => code && `قيد رقم: ${code}`,
    ids: 'je_ entry_',
    missing: 'قيد يومية مسجل',
  },
  {
    types: 'fiscalyear',
    typesShown: 'fiscalyears',
    table: 'fiscal_years',
    code: '',
    state: 'is_active is_closed',
    ids: 'fy_',
    missing: 'سنة مالية مسجلة',
  },
  {
    types: 'accountingperiod',
    typesShown: 'accountingperiods',
    table: 'accounting_periods',
    code: 'period_number',
    state: 'status',
    mention: byName,
    ids: 'per_',
    missing: 'فترة محاسبية مسجلة',
  },
  {
    ...DOCUMENT,
    types: 'salesinvoice invoice',
    typesShown: 'salesinvoices',
    table: 'sales_invoices',
    code: 'invoice_number',
    numbered: 'فاتورة مبيعات',
    ids: 'sinv_',
    missing: 'فاتورة مبيعات مسجلة',
  },
  {
    ...DOCUMENT,
    types: 'purchaseinvoice',
    typesShown: 'purchaseinvoices',
    table: 'purchase_invoices',
    code: 'invoice_number',
    numbered: 'فاتورة مشتريات',
    ids: 'pinv_',
    missing: 'فاتورة مشتريات مسجلة',
  },
  {
    ...DOCUMENT,
    types: 'salesreturn',
    typesShown: 'salesreturns',
    table: 'sales_returns',
    code: 'return_number',
    numbered: 'مردود مبيعات',
    ids: 'sret_',
    missing: 'مردود مبيعات مسجل',
  },
  {
    ...DOCUMENT,
    types: 'purchasereturn',
    typesShown: 'purchasereturns',
    table: 'purchase_returns',
    code: 'return_number',
    numbered: 'مردود مشتريات',
    ids: 'pret_',
    missing: 'مردود مشتريات مسجل',
  },
  {
    ...DOCUMENT,
    types: 'warehousedocument',
    typesShown: 'warehousedocuments',
    table: 'warehouse_documents',
    code: 'document_number',
    numbered: 'مستند مخزني',
    ids: 'wdoc_',
    missing: 'مستند مخزني مسجل',
  },
  {
    ...DOCUMENT,
    types: 'productionorder',
    typesShown: 'productionorders',
    table: 'production_orders',
    code: 'order_number',
    numbered: 'أمر إنتاج',
    ids: 'pord_ po_',
    missing: 'أمر إنتاج موثق',
  },
  {
    types: 'bom boms',
    table: 'boms',
    state: 'status',
    numbered: 'قائمة مواد',
    ids: 'bom_',
    missing: 'قائمة مواد موثقة',
  },
  { types: 'employee employees', table: 'employees', ids: 'emp_', missing: 'موظف مسجل' },
  { types: 'department departments', table: 'departments', ids: 'dept_', missing: 'قسم مسجل' },
  { types: 'position positions', table: 'positions', name: 'title', ids: 'pos_', missing: 'وظيفة مسجلة' },
  {
    types: 'workshift shift',
    typesShown: 'workshifts',
    table: 'work_shifts',
    ids: 'shf_',
    missing: 'وردية مسجلة',
  },
  {
    types: 'leavetype',
    typesShown: 'leavetypes',
    table: 'leave_types',
    ids: 'lvt_',
    missing: 'نوع إجازة مسجل',
  },
  {
    types: 'leaverequest',
    typesShown: 'leaverequests',
    table: 'leave_requests',
    name: '',
    state: 'status',
    ids: 'lvr_',
    missing: 'طلب إجازة مسجل',
  },
  {
    types: 'attendancerecord',
    typesShown: 'attendancerecords',
    table: 'attendance_records',
    name: '',
    ids: 'att_',
    missing: 'سجل حضور مسجل',
  },
  {
    types: 'expense expenses',
    table: 'expenses',
    name: 'description',
    code: 'expense_number',
    state: '',
    ids: 'exp_',
    missing: 'مصروف مسجل',
  },
  {
    types: 'salarycomponent',
    typesShown: 'salarycomponents',
    table: 'salary_components',
    ids: 'cmp_',
    missing: 'مكون راتب مسجل',
  },
  {
    types: 'user users',
    typesWritten: 'superadminuser',
    table: 'users',
    name: 'name username',
    code: 'username',
    state: 'status',
    mention: byName,
    ids: 'usr_ user_ adm_',
    missing: 'مستخدم نظام',
  },
  {
    types: 'role roles',
    table: 'roles',
    state: '',
    mention: byName,
    ids: 'role_',
    missing: 'دور وظيفي مسجل',
  },
  {
    types: 'company companies',
    table: 'companies',
    code: 'slug',
    state: 'status',
    owner: 'id',
    mention: byName,
    ids: 'comp_',
    missing: 'المنشأة',
  },
]

export const ENTITIES: readonly EntityKind[] = KINDS.map((kind) => ({ ...DEFAULTS, ...kind }))

const indexKinds = (words: (kind: EntityKind) => string): ReadonlyMap<string, EntityKind> =>
  new Map(
    ENTITIES.flatMap((kind) =>
      words(kind)
        .trim()
        .split(' ')
        .map((word) => [word, kind]),
    ),
  )

const WRITTEN = indexKinds(({ types, typesWritten = '' }) => `${types} ${typesWritten}`)
const SHOWN = indexKinds(({ types, typesShown = '' }) => `${types} ${typesShown}`)
const BY_ID = indexKinds(({ ids }) => ids)

/** The kind of record to which a new audit row refers, if its names can be looked up. */
export const kindForWriting = (type: unknown): EntityKind | undefined => WRITTEN.get(plainCode(type))

/** The kind of record to which a displayed audit row refers. */
export const kindForDisplay = (type: unknown): EntityKind | undefined => SHOWN.get(plainCode(type))

/**
 * The kind of record to which an id belongs. Ids of journal entries may contain any character, so their
 * prefix counts only in journal fields.
 */
export function kindOfId(text: string, field = ''): EntityKind | undefined {
  const id = /^([a-z]+_)[\w-]+$/i.exec(text) ?? (/journal/i.test(field) ? /^(je_)/.exec(text) : null)
  return BY_ID.get(id?.[1]?.toLowerCase() ?? '')
}

export const entityCode = (kind: EntityKind, record: Values): string | undefined => firstOf(kind.code, record)

export function entityName(kind: EntityKind, record: Values, prefix = ''): string | undefined {
  const name = firstOf(kind.name, record)
  if (name) return prefix + name
  const code = entityCode(kind, record)
  return kind.numbered && code ? `${kind.numbered} (${code})` : undefined
}

/** Names a record, as in "شركة الأمل (CUST-0007)". */
export function mentionOf(kind: EntityKind, record: Values): string {
  const name = firstOf(kind.name, record)
  const code = entityCode(kind, record)
  const inFull = name && code ? `${name} (${code})` : (entityName(kind, record) ?? code)
  return (kind.mention ? kind.mention(name, code) : inFull) || kind.missing
}
