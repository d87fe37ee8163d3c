/**
 * Each attempt to file an invoice is a row in `eta_submissions`. `sending.ts` sends it, `schedule.ts` waits
 * until it is due, and `filed.ts` decides whether the invoice may be sent again.
 */
import { type Environment, isBinding } from '../../core/einvoicing.ts'
import { db } from '../db/connections.ts'
import { findOwned } from '../db/owned.ts'
import { registerSubmissions } from '../trading/invoices/einvoicing.ts'
import { assertEgyptCompany } from './company.ts'
import { endpointsOf } from './exchange.ts'
import { environmentInForce } from './settings.ts'

export const SUBMISSIONS = 'eta_submissions'

export type EtaSubmissionStatus =
  'NOT_SUBMITTED' | 'QUEUED' | 'SUBMITTED' | 'VALID' | 'INVALID' | 'REJECTED' | 'CANCELLED'

/** One attempt to file an invoice, immediately or at a scheduled time. */
export type EtaSubmission = {
  id: string
  company_id: string
  invoice_id: string
  invoice_type: 'I'
  status: EtaSubmissionStatus
  environment: Environment
  scheduled_at: string | null
  submitted_at: string | null
  submission_uuid: string | null
  /** The authority's id of the document. Without it, the status cannot be queried. */
  document_uuid: string | null
  long_id: string | null
  public_url: string | null
  /** JSON, like the two payloads. */
  validation_errors: string | null
  request_payload: string | null
  /** The invoice as it was sent, in the form of `DECLARED_CONTENTS`. */
  filed_contents: string | null
  /** How a restore has brought back the filed invoice: with other contents, or as a draft. */
  restored_as: 'OTHER' | 'DRAFT' | null
  response_payload: string | null
  created_by: string | null
  created_at: string
  updated_at: string
}

const submissionsOf = (companyId: string, invoiceId: string): EtaSubmission[] =>
  db.all<EtaSubmission>(
    `SELECT * FROM ${SUBMISSIONS} WHERE invoice_id = ? AND +company_id = ?
     ORDER BY created_at DESC, rowid DESC`,
    invoiceId,
    companyId,
  )

/** The submissions that count for the invoice, as defined by `isBinding`, newest first. */
export function bindingSubmissions(companyId: string, invoiceId: string): EtaSubmission[] {
  const submissions = submissionsOf(companyId, invoiceId)
  if (submissions.length === 0) return []
  const inForce = environmentInForce(companyId)
  return submissions.filter((submission) => isBinding(submission, inForce))
}

registerSubmissions(bindingSubmissions)

/** Newest first. */
export function getSubmissionHistory(companyId: string, invoiceId: string): EtaSubmission[] {
  assertEgyptCompany(companyId)
  return submissionsOf(companyId, invoiceId)
}

/** Finds a submission by its own id or, given the id of an invoice, the newest suitable one. */
export function findSubmission(
  companyId: string,
  id: string,
  isCandidate: (row: EtaSubmission) => boolean = () => true,
): EtaSubmission | undefined {
  return (
    findOwned<EtaSubmission>(SUBMISSIONS, companyId, id) ?? submissionsOf(companyId, id).find(isCandidate)
  )
}

export const errorText = (error: string): string => JSON.stringify({ error })

export function publicUrl(
  environment: Environment,
  uuid: string | null,
  longId: string | null,
): string | null {
  if (!uuid) return null
  const { portalBase } = endpointsOf(environment)
  return longId
    ? `${portalBase}/documents/${uuid}/share/${longId}`
    : `${portalBase}/print/documents/${uuid}/share`
}
