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
