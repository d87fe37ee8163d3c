import { MAY_BE_FILED, NOTE_BY_HAND } from '../../../core/einvoicing.ts'
import { isPosted } from '../../../core/invoiceStates.ts'
import { Refusal } from '../../http/refusal.ts'
import type { TradeSide } from '../sides.ts'
import type { Invoice } from './invoices.ts'

/** What has been sent of an invoice to the tax authority, and what became of it. */
export interface Submission {
  status: string
  [fact: string]: unknown
}

type Submissions = (companyId: string, invoiceId: string) => Submission[]

let submissions: Submissions = () => []

/** Electronic invoicing stands above trade and registers itself here when it is loaded. The newest comes first. */
export function registerSubmissions(read: Submissions): void {
  submissions = read
}

export const submissionsOf: Submissions = (companyId, invoiceId) => submissions(companyId, invoiceId)

const ACCEPTED = ['VALID', 'ACCEPTED', 'SUBMITTED']

/** Whether the authority has the invoice as it is. A later attempt that failed changes nothing of that. */
export const isWithAuthority = (companyId: string, invoiceId: string): boolean =>
  submissions(companyId, invoiceId).some(({ status }) => ACCEPTED.includes(status))

/** What is known of invoices that nobody can look up here. */
interface Doubts {
  /** Whether the authority may have an invoice of which nothing says so. */
  mayBeFiled(invoice: Invoice): boolean
  /** The last numbers that were filed for invoices which a restore has taken away. */
  forgottenNumbers(companyId: string): string[]
}

let doubts: Doubts = { mayBeFiled: () => false, forgottenNumbers: () => [] }

export function registerDoubts(known: Doubts): void {
  doubts = known
}

export const forgottenNumbers: Doubts['forgottenNumbers'] = (companyId) => doubts.forgottenNumbers(companyId)

/** What the authority may have is changed only after somebody has looked there. */
export function assertSurelyNotFiled({ name }: TradeSide, invoice: Invoice): void {
  if (name !== 'sales' || !isPosted(invoice) || !doubts.mayBeFiled(invoice)) return
  throw new Refusal(
    `ربما وصلت الفاتورة إلى مصلحة الضرائب: راجع بوابة المصلحة أولاً. وإن كانت فيها فألغها هناك، أو سجّل مردود مبيعات لتسويتها. ${NOTE_BY_HAND}`,
    { code: MAY_BE_FILED, remedy: { invoiceId: invoice.id } },
  )
}
