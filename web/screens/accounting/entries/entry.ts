import { entryTotals } from '../../../../core/entries.ts'
import type { EntryWithLines } from '../../../../src/ledger/journal/queries.ts'
import { getDecimalPlaces } from '../../../engines/index.ts'
import { approvalField, callApi, type Html, html, showToast } from '../../../kit/index.ts'

/** Loads an entry with its lines. Shows the reason if that fails. */
export async function loadEntry(id: string): Promise<EntryWithLines | undefined> {
  const answer = await callApi<EntryWithLines>('GET', `tenant/journal-entries/${id}`)
  if (answer.ok) return answer.data
  showToast(answer.message, 'error')
  return undefined
}

/** Entries taken over from other systems may be unbalanced. */
export const isBalanced = ({ total_debit: debit, total_credit: credit }: EntryWithLines): boolean =>
  entryTotals([{ debit, credit }], getDecimalPlaces()).difference === 0

/** Field for the password that protects entries. Optional, because not every company has set one. */
export const passwordField = (label: string, placeholder: string, hint?: string): Html =>
  approvalField({
    id: 'txPassword',
    label,
    hint,
    required: false,
    more: html`placeholder="${placeholder}"`,
  })
