import { FILE_CREDIT_NOTE_YOURSELF, MAY_BE_FILED } from '../../../core/einvoicing.ts'
import { isPosted } from '../../../core/invoiceStates.ts'
import { Refusal } from '../../http/refusal.ts'
import type { TradeSide } from '../sides.ts'
import type { Invoice } from './invoices.ts'

/** An invoice's submission to the tax authority and its result. */
export interface Submission {
  status: string
  [fact: string]: unknown
}

type Submissions = (companyId: string, invoiceId: string) => Submission[]

let submissions: Submissions = () => []

/**
 * Electronic invoicing depends on trading, not the other way round, so it registers here how to read submissions, the
 * latest first.
 */
export function registerSubmissions(read: Submissions): void {
  submissions = read
}

export const submissionsOf: Submissions = (companyId, invoiceId) => submissions(companyId, invoiceId)

const ACCEPTED = ['VALID', 'ACCEPTED', 'SUBMITTED']

/** Whether the authority has accepted the invoice. A later failed submission does not change that. */
export const isWithAuthority = (companyId: string, invoiceId: string): boolean =>
  submissions(companyId, invoiceId).some(({ status }) => ACCEPTED.includes(status))

/** Questions about invoices whose submission is uncertain since a backup was restored. */
interface UncertainSubmissions {
  /** Whether the authority may have the invoice although no submission is recorded. */
  mayBeFiled(invoice: Invoice): boolean
  /** The latest invoice numbers submitted for invoices that are missing since the restore. */
  numbersLostInRestore(companyId: string): string[]
}

let uncertain: UncertainSubmissions = { mayBeFiled: () => false, numbersLostInRestore: () => [] }

export function registerUncertainSubmissions(known: UncertainSubmissions): void {
  uncertain = known
}

export const numbersLostInRestore: UncertainSubmissions['numbersLostInRestore'] = (companyId) =>
  uncertain.numbersLostInRestore(companyId)

/** Refuses to change an invoice that may have been submitted, until a user has checked with the authority. */
export function assertSurelyNotFiled({ name }: TradeSide, invoice: Invoice): void {
  if (name !== 'sales' || !isPosted(invoice) || !uncertain.mayBeFiled(invoice)) return
  throw new Refusal(
    `ربما وصلت الفاتورة إلى مصلحة الضرائب: راجع بوابة المصلحة أولاً. وإن كانت فيها فألغها هناك، أو سجّل مردود مبيعات لتسويتها. ${FILE_CREDIT_NOTE_YOURSELF}`,
    { code: MAY_BE_FILED, remedy: { invoiceId: invoice.id } },
  )
}
