/** The account statement of a customer, supplier or employee, and the words for its balances. */
import { tolerances } from '../../../../core/invoice.ts'
import { numberOrZero } from '../../../../core/numbers.ts'
import type { GeneralLedgerResult, GeneralLedgerRow } from '../../../../src/ledger/journal/generalLedger.ts'
import { getDecimalPlaces, moneyText } from '../../../engines/index.ts'
import { roundDec, type Tone } from '../../../frame/index.ts'
import { daysOutsideYear } from '../../fiscal/outsideYear.ts'

export type PartnerType = 'CUSTOMER' | 'SUPPLIER' | 'EMPLOYEE' | 'CUSTOMER_ADVANCE'

/** The data of a statement, for the dialog and for printing. */
export interface Statement {
  partnerType: PartnerType
  partnerId: string
  account: Pick<NonNullable<GeneralLedgerResult['account']>, 'id' | 'code' | 'name_ar'>
  partnerName: string
  /** The requested dates, which may lie outside the fiscal year. */
  dateFrom: string
  dateTo: string
  /** The fiscal year that the statement is limited to, or null if it covers all. */
  year: GeneralLedgerResult['year']
  openingBalance: number
  totalDebit: number
  totalCredit: number
  netMovement: number
  closingBalance: number
  /** The balance of last year that no opening entry has brought into this year yet. */
  unopenedBalance: number
  rows: GeneralLedgerRow[]
}

interface KindTexts {
  /** The path below which the server finds the party's account if the caller does not know it. */
  path: string | null
  role: string
  /** The words for the side of a positive and of a negative balance. */
  positiveSide: string
  negativeSide: string
  /** The same with what such a balance means. */
  positiveMeaning: string
  negativeMeaning: string
  title: string
  classification: string
  missingName: string
}

const DEBIT = 'مدين'
const CREDIT = 'دائن'

export const PARTNERS: Record<PartnerType, KindTexts> = {
  CUSTOMER: {
    path: 'customers',
    role: 'عميل / Accounts Receivable',
    positiveSide: DEBIT,
    negativeSide: CREDIT,
    positiveMeaning: 'مدين (مستحق على العميل)',
    negativeMeaning: 'دائن (رصيد دائن لصالح العميل)',
    title: 'كشف حركة حساب عميل (Customer Account Activity)',
    classification: 'أصول متداولة — العملاء والمدينون (122)',
    missingName: 'العميل',
  },
  SUPPLIER: {
    path: 'suppliers',
    role: 'مورد / Accounts Payable',
    positiveSide: CREDIT,
    negativeSide: DEBIT,
    positiveMeaning: 'دائن (مستحق للمورد)',
    negativeMeaning: 'مدين (رصيد مدين لصالحنا)',
    title: 'كشف حركة حساب مورد (Supplier Account Activity)',
    classification: 'خصوم متداولة — الموردون والدائنون (231)',
    missingName: 'المورد',
  },
  EMPLOYEE: {
    path: 'employees',
    role: 'موظف / حساب الموظف (235)',
    positiveSide: CREDIT,
    negativeSide: DEBIT,
    positiveMeaning: 'دائن (مستحق للموظف)',
    negativeMeaning: 'مدين (سلف/ذمم على الموظف)',
    title: 'كشف حركة حساب موظف (Employee Account Activity)',
    classification: 'إلتزامات متداولة — الموظفين (235)',
    missingName: 'الموظف',
  },
  CUSTOMER_ADVANCE: {
    path: null,
    role: 'عميل / دفعات مقدمة (233001)',
    positiveSide: CREDIT,
    negativeSide: DEBIT,
    positiveMeaning: 'دائن (دفعات مقدمة لصالح العميل)',
    negativeMeaning: 'مدين (سويت دفعات أكثر مما ورد)',
    title: 'كشف حركة دفعات مقدمة لعميل (Customer Advances Activity)',
    classification: 'خصوم متداولة — دفعات مقدمة من العملاء (233001)',
    missingName: 'العميل',
  },
}

/**
 * A warning about a balance that has not been carried over from last year, with the total including it, or an empty
 * text.
 */
export function notCarriedOverWarning(statement: Statement): string {
  const { partnerType, closingBalance, unopenedBalance } = statement
  if (!lacksLastYear(statement)) return ''
  const { positiveSide, negativeSide } = PARTNERS[partnerType]
  const amount = (balance: number) =>
    `${moneyText(Math.abs(balance))}${balance ? ` (${balance > 0 ? positiveSide : negativeSide})` : ''}`
  return `أقفل هذا الحساب السنة السابقة برصيد ${amount(unopenedBalance)} لم يُدخل إلى هذه السنة بعد، ولا تشمله أرقام هذا الكشف. الرصيد شاملاً إياه: ${amount(roundDec(closingBalance + unopenedBalance))}.`
}

const lacksLastYear = (statement: Statement): boolean =>
  Math.abs(statement.unopenedBalance) >= tolerances(getDecimalPlaces()).same &&
  daysOutsideYear(statement.year, statement) !== 'all'

export interface BalanceTexts {
  /** Names the closing balance and its side, debit or credit. */
  title: string
  /** The amount without a sign. */
  shown: string
  full: string
  /** The meaning of the balance, such as "owed by the customer". Empty if it is 0. */
  status: string
  tone: Tone
}

/** The words for the closing balance, on screen and on paper. */
export function describeBalance(statement: Statement): BalanceTexts {
  const { partnerType, closingBalance } = statement
  if (daysOutsideYear(statement.year, statement) === 'all') {
    const title = 'الرصيد الختامي'
    return { title, shown: '-', full: `${title}: -`, status: 'أيام من سنة مالية أخرى', tone: 'warning' }
  }
  const { positiveSide, negativeSide } = PARTNERS[partnerType]
  const isZero = Math.abs(closingBalance) < tolerances(getDecimalPlaces()).same
  const title = isZero
    ? 'الرصيد الختامي'
    : `الرصيد الختامي — ${closingBalance > 0 ? positiveSide : negativeSide}`
  const shown = moneyText(isZero ? 0 : Math.abs(closingBalance))
  const [status, tone] = statusOf(statement)
  return { title, shown, full: `${title}: ${shown}`, status, tone }
}

function statusOf(statement: Statement): [status: string, tone: Tone] {
  if (lacksLastYear(statement)) return ['لا يشمل رصيد السنة السابقة', 'warning']
  const { partnerType, closingBalance } = statement
  const { positiveMeaning, negativeMeaning } = PARTNERS[partnerType]
  return closingBalance > 0
    ? [positiveMeaning, 'success']
    : closingBalance < 0
      ? [negativeMeaning, 'warning']
      : ['', 'quiet']
}

/** Builds a statement from the answer of the general ledger. */
export function statementOf(
  asked: Pick<Statement, 'partnerType' | 'partnerId' | 'partnerName' | 'dateFrom' | 'dateTo'>,
  found: { id: string; code?: string; name_ar?: string },
  data: Partial<GeneralLedgerResult> | null,
): Statement {
  const { account, rows } = data ?? {}
  return {
    ...asked,
    account: {
      id: account?.id ?? found.id,
      code: account?.code ?? found.code ?? '',
      name_ar: account?.name_ar ?? found.name_ar ?? '',
    },
    year: data?.year ?? null,
    openingBalance: numberOrZero(data?.openingBalance),
    totalDebit: numberOrZero(data?.totalPeriodDebit),
    totalCredit: numberOrZero(data?.totalPeriodCredit),
    netMovement: numberOrZero(data?.netMovement),
    closingBalance: numberOrZero(data?.closingBalance),
    unopenedBalance: numberOrZero(data?.unopenedBalance),
    rows: rows ?? [],
  }
}

/** The memo of the line, unless it repeats the description of its entry. */
export const memoOf = ({ memo, description }: GeneralLedgerRow): string | false =>
  Boolean(memo) && memo !== description && memo
