import { entryTotals } from '../../../../core/entries.ts'
import type { EntryWithLines } from '../../../../src/ledger/journal/queries.ts'
import { getDecimalPlaces } from '../../../engines/index.ts'
import { approvalField, callApi, type Html, html, showToast } from '../../../kit/index.ts'

/** An entry with its lines. Where it cannot be had, the user is told why. */
export async function loadEntry(id: string): Promise<EntryWithLines | undefined> {
  const answer = await callApi<EntryWithLines>('GET', `tenant/journal-entries/${id}`)
  if (answer.ok) return answer.data
  showToast(answer.message, 'error')
  return undefined
}

/** Whether both sides are the same. Books taken over from elsewhere may hold entries of which that is not true. */
export const isBalanced = ({ total_debit: debit, total_credit: credit }: EntryWithLines): boolean =>
  entryTotals([{ debit, credit }], getDecimalPlaces()).difference === 0

/** For the password that protects entries, in companies that have set one. */
export const passwordField = (label: string, placeholder: string, hint?: string): Html =>
  approvalField({
    id: 'txPassword',
    label,
    hint,
    required: false,
    more: html`placeholder="${placeholder}"`,
  })
