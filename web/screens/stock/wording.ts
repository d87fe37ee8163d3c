/** The words for the codes of stock records, in lists, on paper and in workbooks. */
import { ISSUE_PURPOSES, RECEIPT_PURPOSES } from '../../../core/choices.ts'
import type { ListedDocument } from '../../../src/stock/documents/documents.ts'
import { type Medium, type Words, wordFor } from '../../frame/index.ts'

/** Has no `other` word, so that an unknown kind shows its code instead of a wrong name. */
export const DOCUMENT_KINDS: Words = {
  RECEIPT: { table: 'إذن استلام وارد', print: 'استلام وارد', workbook: 'إذن استلام وارد', tone: 'success' },
  ISSUE: { table: 'إذن صرف صادر', print: 'صرف صادر', workbook: 'إذن صرف صادر', tone: 'warning' },
  TRANSFER: { text: 'تحويل بين المستودعات', print: 'تحويل', tone: 'info' },
  ADJUSTMENT: { table: 'تسوية جردية', print: 'تسوية', workbook: 'تسوية مخزنية', tone: 'quiet' },
  COUNT: { text: 'جرد مخزني فعلي', workbook: 'جرد مخزني', tone: 'info' },
}

/** What receipts and issues are for. Other documents have no purpose. */
export const purposeText = ({ purpose }: Pick<ListedDocument, 'purpose'>): string =>
  purpose ? { ...RECEIPT_PURPOSES, ...ISSUE_PURPOSES }[purpose] : ''

export const DOCUMENT_STATES: Words = {
  DRAFT: { text: 'مسودة', tone: 'quiet' },
  APPROVED: { text: 'معتمد', tone: 'info' },
  POSTED: { table: 'مرحل ومقيد بالدفاتر', print: 'مرحل', workbook: 'مرحل ومقيد', tone: 'success' },
  CANCELLED: { table: 'معكوس/ملغي', print: 'ملغي', workbook: 'معكوس/ملغي', tone: 'danger' },
}

type Reversible = Pick<ListedDocument, 'status' | 'reversal_document_number'>

/** The state to show. A reversed document is stored as posted. */
export const stateOf = ({ status, reversal_document_number }: Reversible): string =>
  reversal_document_number ? 'CANCELLED' : status

/** The label of the state, with the number of the document that has reversed this one. */
export function stateText(words: Words, document: Reversible, medium: Medium): string {
  const { reversal_document_number: reversal } = document
  return wordFor(words, stateOf(document), medium) + (reversal ? ` بالسند ${reversal}` : '')
}

/** Shorter than in the form of a product. */
export const SHORT_ITEM_TYPES = {
  FINISHED_GOODS: { text: 'منتج تام', tone: 'success' },
  RAW_MATERIAL: { text: 'مادة خام', tone: 'warning' },
  SEMI_FINISHED: { text: 'نصف مصنع', tone: 'info' },
  PACKAGING: { text: 'تعبئة وتغليف', tone: 'quiet' },
  SERVICE: { text: 'خدمة', tone: 'quiet' },
} as const satisfies Words

export const ITEM_TYPE_WORDS: Words = { ...SHORT_ITEM_TYPES, other: SHORT_ITEM_TYPES.FINISHED_GOODS }

export const MOVE_TYPES: Words = {
  IN: { text: 'وارد (+)', print: 'وارد', tone: 'success' },
  OUT: { text: 'صادر (-)', print: 'صادر', tone: 'danger' },
  TRANSFER: { text: 'تحويل مخزني', print: 'تحويل', tone: 'info' },
  other: { text: 'تسوية', tone: 'quiet' },
}
