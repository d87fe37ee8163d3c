/** The statement of a party's account: what it holds, and how its figures read for whose account it is. */
import { tolerances } from '../../../../core/invoice.ts'
import { numberOrZero } from '../../../../core/numbers.ts'
import type { GeneralLedgerResult, GeneralLedgerRow } from '../../../../src/ledger/journal/generalLedger.ts'
import { getDecimalPlaces, moneyText } from '../../../engines/index.ts'
import { roundDec, type Tone } from '../../../frame/index.ts'

export type PartnerType = 'CUSTOMER' | 'SUPPLIER' | 'EMPLOYEE' | 'CUSTOMER_ADVANCE'

/** The statement that was loaded last, which is what is printed. */
export interface Statement {
  partnerType: PartnerType
  partnerId: string
  account: Pick<NonNullable<GeneralLedgerResult['account']>, 'id' | 'code' | 'name_ar'>
  partnerName: string
  /** What was asked for, not what the server made of it. */
  dateFrom: string
  dateTo: string
  /** The only year that it holds, or null if it holds all years. */
  year: GeneralLedgerResult['year']
  openingBalance: number
  totalDebit: number
  totalCredit: number
  netMovement: number
  closingBalance: number
  /** What the last year has left and no opening entry has brought into this one yet. */
  unopenedBalance: number
  rows: GeneralLedgerRow[]
}

interface KindTexts {
  /** Where the account is found when the party has none yet; only the account of advances is always known. */
  path: string | null
  role: string
  /** On which side a balance stands that is above zero, and one below. */
  above: string
  below: string
  owed: string
  owing: string
  title: string
  classification: string
  nobody: string
}

const [DEBIT, CREDIT] = ['مدين', 'دائن']

export const PARTNERS: Record<PartnerType, KindTexts> = {
  CUSTOMER: {
    path: 'customers',
    role: 'عميل / Accounts Receivable',
    above: DEBIT,
    below: CREDIT,
    owed: 'مدين (مستحق على العميل)',
    owing: 'دائن (رصيد دائن لصالح العميل)',
    title: 'كشف حركة حساب عميل (Customer Account Activity)',
    classification: 'أصول متداولة — العملاء والمدينون (122)',
    nobody: 'العميل',
  },
  SUPPLIER: {
    path: 'suppliers',
    role: 'مورد / Accounts Payable',
    above: CREDIT,
    below: DEBIT,
    owed: 'دائن (مستحق للمورد)',
    owing: 'مدين (رصيد مدين لصالحنا)',
    title: 'كشف حركة حساب مورد (Supplier Account Activity)',
    classification: 'خصوم متداولة — الموردون والدائنون (231)',
    nobody: 'المورد',
  },
  EMPLOYEE: {
    path: 'employees',
    role: 'موظف / حساب الموظف (235)',
    above: CREDIT,
    below: DEBIT,
    owed: 'دائن (مستحق للموظف)',
    owing: 'مدين (سلف/ذمم على الموظف)',
    title: 'كشف حركة حساب موظف (Employee Account Activity)',
    classification: 'إلتزامات متداولة — الموظفين (235)',
    nobody: 'الموظف',
  },
  CUSTOMER_ADVANCE: {
    path: null,
    role: 'عميل / دفعات مقدمة (233001)',
    above: CREDIT,
    below: DEBIT,
    owed: 'دائن (دفعات مقدمة لصالح العميل)',
    owing: 'مدين (سويت دفعات أكثر مما ورد)',
    title: 'كشف حركة دفعات مقدمة لعميل (Customer Advances Activity)',
    classification: 'خصوم متداولة — دفعات مقدمة من العملاء (233001)',
    nobody: 'العميل',
  },
}

/** Which of the days that were asked for lie in other years, of which the statement holds nothing. */
export function daysElsewhere({ year, dateFrom, dateTo }: Statement): 'all' | 'some' | 'none' {
  if (!year) return 'none'
  const { start_date: first, end_date: last } = year
  if (dateFrom > last || (dateTo && dateTo < first)) return 'all'
  return (dateFrom && dateFrom < first) || dateTo > last ? 'some' : 'none'
}

/** Says so, and what to do about it. */
export function elsewhereText(statement: Statement): string {
  const year = `السنة المالية المعروضة (${statement.year?.name})`
  return {
    all: `هذه الأيام تقع في سنة مالية أخرى، والكشف لا يشمل إلا ${year}. اعرض السنة التي تقع فيها هذه الأيام لترى حركاتها ورصيدها.`,
    some: `بعض هذه الأيام يقع في سنة مالية أخرى، والكشف لا يشمل إلا ${year}.`,
    none: '',
  }[daysElsewhere(statement)]
}

/** Says which balance of the last year the statement lacks, and what is open together with it. */
export function unopenedText(statement: Statement): string {
  const { partnerType, closingBalance, unopenedBalance } = statement
  if (!lacksLastYear(statement)) return ''
  const { above, below } = PARTNERS[partnerType]
  const amount = (balance: number) =>
    `${moneyText(Math.abs(balance))}${balance ? ` (${balance > 0 ? above : below})` : ''}`
  return `أقفل هذا الحساب السنة السابقة برصيد ${amount(unopenedBalance)} لم يُدخل إلى هذه السنة بعد، ولا تشمله أرقام هذا الكشف. الرصيد شاملاً إياه: ${amount(roundDec(closingBalance + unopenedBalance))}.`
}

const lacksLastYear = (statement: Statement): boolean =>
  Math.abs(statement.unopenedBalance) >= tolerances(getDecimalPlaces()).same &&
  daysElsewhere(statement) !== 'all'

export interface Reading {
  /** Names the closing balance, with the side on which it stands. */
  title: string
  /** Without a sign: the side says it. */
  shown: string
  full: string
  /** What the balance means, or nothing when it is even. */
  status: string
  tone: Tone
}

/** The closing balance in words, the same on screen and on paper. */
export function readStatement(statement: Statement): Reading {
  const { partnerType, closingBalance } = statement
  if (daysElsewhere(statement) === 'all') {
    const title = 'الرصيد الختامي'
    return { title, shown: '-', full: `${title}: -`, status: 'أيام من سنة مالية أخرى', tone: 'warning' }
  }
  const { above, below } = PARTNERS[partnerType]
  const isEven = Math.abs(closingBalance) < tolerances(getDecimalPlaces()).same
  const title = isEven ? 'الرصيد الختامي' : `الرصيد الختامي — ${closingBalance > 0 ? above : below}`
  const shown = moneyText(isEven ? 0 : Math.abs(closingBalance))
  const [status, tone] = statusOf(statement)
  return { title, shown, full: `${title}: ${shown}`, status, tone }
}

function statusOf(statement: Statement): [status: string, tone: Tone] {
  if (lacksLastYear(statement)) return ['لا يشمل رصيد السنة السابقة', 'warning']
  const { partnerType, closingBalance } = statement
  const { owed, owing } = PARTNERS[partnerType]
  return closingBalance > 0 ? [owed, 'success'] : closingBalance < 0 ? [owing, 'warning'] : ['', 'quiet']
}

/** What the general ledger has answered, as a statement. */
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

/** What the line says beyond its entry. */
export const memoOf = ({ memo, description }: GeneralLedgerRow): string | false =>
  Boolean(memo) && memo !== description && memo
