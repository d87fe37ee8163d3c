import { flag, optionalText, textOf } from '../../../core/text.ts'
import { requireApproval } from '../../access/approval.ts'
import { auditChange } from '../../audit/changes.ts'
import { auditBy } from '../../audit/recorder.ts'
import { db } from '../../db/connections.ts'
import { requireOwned } from '../../db/owned.ts'
import { updateRow } from '../../db/rows.ts'
import { inList } from '../../db/sql.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { normalBalance } from '../journal/writer.ts'
import { readAccounts } from './accountList.ts'
import {
  type Account,
  type AccountType,
  getAccount,
  getAccountByCode,
  insertAccount,
  isRoot,
  knownCode,
} from './accounts.ts'
import { AccountTree } from './accountTree.ts'
import { isMissingStandard, rememberDeletedCode } from './codes.ts'
import { checkAccountDeletionSafety } from './deletion.ts'
import { isGuaranteed } from './guaranteed.ts'
import { GROUP, GUARANTEED } from './guaranteedChart.ts'
import { KINDS, type Kind } from './holders.ts'
import { getRoot121Account, paymentAccounts } from './paymentAccounts.ts'
import { assignMissingParents, matchesParentType } from './template.ts'

/** Account data from a form. Missing fields were not on the form. */
export type AccountData = Partial<
  Record<
    | 'code'
    | 'name_ar'
    | 'name_en'
    | 'type'
    | 'category'
    | 'parent_id'
    | 'is_parent'
    | 'is_posting'
    | 'is_active',
    unknown
  >
>

const TYPES: readonly AccountType[] = ['ASSET', 'LIABILITY', 'EQUITY', 'REVENUE', 'EXPENSE']
const ROOT_STAYS_ACTIVE = 'لا يمكن تعطيل الحسابات الجذرية الرئيسية للنظام (1، 2، 3، 4).'

export function createAccount(ctx: Ctx, data: AccountData): Account {
  const { companyId } = ctx
  const code = textOf(data.code)
  const name_ar = textOf(data.name_ar)
  if (!code) throw new Refusal('كود الحساب مطلوب.')
  if (!name_ar) throw new Refusal('اسم الحساب بالعربية مطلوب.')
  const type = readType(data.type)
  if (getAccountByCode(companyId, code)) throw new Refusal(`كود الحساب (${data.code}) مسجل بالفعل.`)
  const parent = findParent(companyId, data.parent_id)
  if (parent) assertMatchesParentType(parent, type)
  if (parent) assertNoUsedTill(parent)

  const is_parent = flag(data.is_parent) ?? 0
  const account = db.transaction(() => {
    if (parent) updateRow('accounts', parent.id, GROUP)
    const { id } = insertAccount(companyId, {
      code,
      known_as: isMissingStandard(companyId, { code, type, parent }) ? undefined : '',
      name_ar,
      name_en: textOf(data.name_en),
      type,
      category: textOf(data.category) || 'GENERAL',
      parent_id: parent?.id,
      is_parent,
      is_posting: is_parent ? 0 : (flag(data.is_posting) ?? 1),
      is_system: 0,
    })
    if (!parent) assignMissingParents(companyId)
    return getAccount(companyId, id) as Account
  })
  const newValues = { code: data.code, name_ar: data.name_ar, parentId: account.parent_id }
  auditAccount(ctx, 'CREATE_ACCOUNT', account, newValues)
  return account
}

export function updateAccount(ctx: Ctx, id: string, data: AccountData): Account {
  const { companyId } = ctx
  approve(ctx, 'UPDATE_ACCOUNT', id)
  const account = requireOwned<Account>('accounts', companyId, id, 'الحساب المالي غير موجود.')
  const code = textOf(data.code) || account.code
  if (code !== account.code && getAccountByCode(companyId, code))
    throw new Refusal(`كود الحساب (${data.code}) مستخدم لحساب آخر.`)
  const parent = findParent(companyId, data.parent_id === undefined ? account.parent_id : data.parent_id)
  if (parent) assertCanHangBelow(account, parent)
  const flags = flagsAfter(account, data)
  if (!flags.is_posting) assertNoUsedTill(account)
  const is_active = flag(data.is_active)
  if (is_active === 0 && isRoot(account)) throw new Refusal(ROOT_STAYS_ACTIVE)
  const type = textOf(data.type) ? readType(data.type) : account.type
  const isMoved = parent !== undefined && parent.id !== account.parent_id
  if (parent && (isMoved || type !== account.type)) assertMatchesParentType(parent, type)
  if (parent && isMoved) assertNoUsedTill(parent)
  if (type !== account.type) {
    if (!isMoved) assertUnused(id)
    assertNotOfHolder(account)
    if ([type, account.type].some(countsForProfit)) assertNotInClosedPeriod(account)
  }

  return auditChange(ctx, auditTargetOf('UPDATE_ACCOUNT', account), () => {
    if (type !== account.type) changeType(account, type)
    updateRow('accounts', id, {
      ...flags,
      code,
      known_as: knownCodeAfter(account, code),
      name_ar: textOf(data.name_ar) || account.name_ar,
      name_en: optionalText(data.name_en),
      category: optionalText(data.category),
      parent_id: parent?.id ?? null,
      is_active,
    })
    if (parent) updateRow('accounts', parent.id, GROUP)
    else assignMissingParents(companyId)
    return getAccount(companyId, id) as Account
  })
}

/** Keeps the known code if the account's code changes, so that the program still finds the account. */
function knownCodeAfter(account: Account, code: string): string | null {
  const known = knownCode(account)
  return known === code || isRoot(account) ? null : known
}

/** Changes the type of an account and of all its descendants. */
function changeType(account: Account, type: AccountType): void {
  const tree = new AccountTree(readAccounts(account.company_id))
  for (const { id, type: before, balance } of tree.branch(account)) {
    // Balances are stored on the normal side of the account type, so the sign changes with that side.
    const keepsSide = normalBalance(type) === normalBalance(before)
    updateRow('accounts', id, { type, balance: keepsSide ? undefined : -balance })
  }
}

/** An inactive account keeps its entries, but forms no longer offer it. */
export function toggleAccountActive(ctx: Ctx, id: string, isActive: boolean) {
  approve(ctx, isActive ? 'ACTIVATE_ACCOUNT' : 'DEACTIVATE_ACCOUNT', id)
  const account = requireOwned<Account>('accounts', ctx.companyId, id, 'الحساب غير موجود.')
  if (!isActive && isRoot(account)) throw new Refusal(ROOT_STAYS_ACTIVE)
  const change = auditTargetOf(isActive ? 'ACTIVATE_ACCOUNT' : 'DEACTIVATE_ACCOUNT', account)
  auditChange(ctx, change, () => updateRow('accounts', id, { is_active: isActive }))
  const named = `(${account.code} - ${account.name_ar})`
  const message = isActive
    ? `تم تفعيل الحساب ${named} بنجاح وإتاحته للعمليات المحاسبية.`
    : `تم تعطيل الحساب ${named} بنجاح. لن يظهر في القوائم المنسدلة للعمليات المحاسبية الجديدة مع الحفاظ التام على قيوده وتقاريره السابقة.`
  return { success: true, account_id: id, is_active: isActive ? 1 : 0, message }
}

export function deleteAccount(ctx: Ctx, id: string) {
  const { companyId } = ctx
  approve(ctx, 'DELETE_ACCOUNT', id)
  const account = requireOwned<Account>('accounts', companyId, id, 'الحساب غير موجود.')
  const { reasons, canDeactivate } = checkAccountDeletionSafety(companyId, id)
  if (reasons.length > 0) throw new Refusal(reasons.join('\n'), { details: { reasons, canDeactivate } })

  db.transaction(() => {
    db.run('DELETE FROM accounts WHERE id = ?', id)
    for (const code of [account.code, account.known_as]) if (code) rememberDeletedCode(companyId, code)
  })
  auditAccount(ctx, 'DELETE_ACCOUNT', account)
  const message = `تم حذف الحساب (${account.code} - ${account.name_ar}) نهائياً بنجاح من قاعدة البيانات ودليل الحسابات.`
  return { success: true, account_id: id, code: account.code, message }
}

const approve = (ctx: Ctx, action: string, id: string) =>
  requireApproval(ctx, { action, entityType: 'Account', entityId: id })

const auditTargetOf = (action: string, { id }: Account) => ({
  action,
  module: 'ACCOUNTING',
  entityType: 'Account',
  entityId: id,
})

/** Passes the name along, because a deleted account can no longer be looked up. */
function auditAccount(ctx: Ctx, action: string, account: Account, newValues?: object): void {
  const { name_ar: entityName, code: businessCode } = account
  auditBy(ctx, { ...auditTargetOf(action, account), entityName, businessCode, newValues })
}

function readType(value: unknown): AccountType {
  const type = TYPES.find((known) => known === textOf(value))
  if (!type) throw new Refusal('نوع الحساب المالي مطلوب.')
  return type
}

function findParent(companyId: string, id: unknown): Account | undefined {
  const parentId = textOf(id)
  return parentId
    ? requireOwned<Account>('accounts', companyId, parentId, 'الحساب الرئيسي المحدد غير موجود.')
    : undefined
}

function assertMatchesParentType(parent: Account, type: AccountType): void {
  if (matchesParentType(parent, type)) return
  throw new Refusal(
    `نوع الحساب لا يتفق مع نوع حسابه الرئيسي (${parent.code} - ${parent.name_ar}). اختر لهما النوع نفسه، أو غيّر النوع والحساب الرئيسي معاً.`,
  )
}

/**
 * Refuses to make a group of a cash box or bank that has movements, or to add accounts below it. A group can neither
 * receive money nor pay out what it holds.
 */
function assertNoUsedTill({ id, company_id, code, name_ar }: Account): void {
  if (!paymentAccounts(company_id).some((account) => account.id === id)) return
  if (!db.get('SELECT 1 FROM journal_lines WHERE account_id = ?', id)) return
  const group = getRoot121Account(company_id)
  throw new Refusal(
    `الحساب (${code} - ${name_ar}) خزينة أو بنك عليه حركات، ولو أصبح حساباً رئيسياً لما أمكن القبض فيه ولا الصرف منه. اختر الحساب الرئيسي (${group?.code} - ${group?.name_ar}) للخزينة الجديدة.`,
  )
}

/**
 * Refuses to change the type of an account with entries or children, because they would move to another
 * statement.
 */
function assertUnused(id: string): void {
  const used = db.get(
    'SELECT 1 FROM journal_lines WHERE account_id = ? UNION ALL SELECT 1 FROM accounts WHERE parent_id = ? LIMIT 1',
    id,
    id,
  )
  if (!used) return
  throw new Refusal(
    'لا يمكن تغيير نوع حساب عليه قيود أو تتبعه حسابات أخرى إلا بنقله في الخطوة نفسها إلى حساب رئيسي من النوع الجديد.',
  )
}

const countsForProfit = (type: AccountType): boolean => type === 'REVENUE' || type === 'EXPENSE'

/** Refuses to change the type of an account with entries in a closed year or month, because its profit would change. */
function assertNotInClosedPeriod(account: Account): void {
  const branch = [...new AccountTree(readAccounts(account.company_id)).branch(account)]
  const { sql, params } = inList(
    'line.account_id',
    branch.map(({ id }) => id),
  )
  const closed = db.get<{ name: string }>(
    `WITH closed AS (
       SELECT name, start_date, end_date FROM fiscal_years WHERE company_id = ? AND is_closed
       UNION ALL
       SELECT name, start_date, end_date FROM accounting_periods WHERE company_id = ? AND status <> 'OPEN')
     SELECT closed.name FROM journal_lines line JOIN journal_entries entry ON entry.id = line.entry_id
       JOIN closed ON entry.date BETWEEN closed.start_date AND closed.end_date
     WHERE ${sql} LIMIT 1`,
    account.company_id,
    account.company_id,
    ...params,
  )
  if (!closed) return
  throw new Refusal(
    `على الحساب قيود في فترة مغلقة (${closed.name})، وتغيير نوعه يغير أرباحها. أنشئ حساباً جديداً من النوع الصحيح واستخدمه من الآن، أو أعد فتح الفترة أولاً.`,
  )
}

/**
 * Refuses to change the type of accounts that belong to customers, suppliers, employees or warehouses, and of
 * their groups: `ensureAccount` moves them back below a parent of the old type.
 */
function assertNotOfHolder(account: Account): void {
  const branch = [...new AccountTree(readAccounts(account.company_id)).branch(account)]
  const { sql, params } = inList(
    'account.id',
    branch.map(({ id }) => id),
  )
  const links = Object.values<Kind>(KINDS).map(({ table, link }) => `SELECT ${link} FROM ${table}`)
  const held =
    branch.find((one) => {
      const code = knownCode(one)
      return isGuaranteed(code) && GUARANTEED[code].restores
    }) ??
    db.get<Account>(
      `SELECT * FROM accounts account WHERE ${sql} AND id IN (${links.join(' UNION ALL ')}) ORDER BY code`,
      ...params,
    )
  if (!held) return
  throw new Refusal(
    `لا يمكن تغيير نوع الحساب (${held.code} - ${held.name_ar})، لأنه من حسابات العملاء أو الموردين أو الموظفين أو المخازن، والنظام يعيده إلى مكانه في الدليل.`,
  )
}

function assertCanHangBelow(account: Account, parent: Account): void {
  if (parent.id === account.id) throw new Refusal('لا يمكن تعيين الحساب كحساب رئيسي لنفسه.')
  const accounts = readAccounts(account.company_id)
  const moved = { ...account, parent_id: parent.id }
  const tree = new AccountTree(accounts.map((one) => (one.id === account.id ? moved : one)))
  if (tree.isLooped(moved)) {
    throw new Refusal(
      'لا يمكن تعيين هذا الحساب كحساب رئيسي لأنه يؤدي إلى حلقة دائرية مفرغة (Circular Reference).',
    )
  }
}

/** The flags of an edited account. An account with children stays a group. */
function flagsAfter(account: Account, data: AccountData): Pick<Account, 'is_parent' | 'is_posting'> {
  const flags = wantedFlags(account, data)
  if (!db.get('SELECT 1 FROM accounts WHERE parent_id = ?', account.id)) return flags
  if (!flags.is_posting) return GROUP
  throw new Refusal(
    'لا يمكن تحويل هذا الحساب إلى حساب فرعي يقبل الترحيل لأنه يحتوي على حسابات تابعة له بالفعل.',
  )
}

function wantedFlags(account: Account, data: AccountData): Pick<Account, 'is_parent' | 'is_posting'> {
  const is_parent = flag(data.is_parent)
  const is_posting = flag(data.is_posting)
  if (is_parent) return GROUP
  // A form that sends only `is_posting = 0` means a group.
  if (is_parent === undefined && is_posting !== undefined) return { is_parent: 1 - is_posting, is_posting }
  return { is_parent: is_parent ?? account.is_parent, is_posting: is_posting ?? account.is_posting }
}
