/** The words for the codes of stock records, in lists, on paper and in workbooks. */
import { ITEM_TYPE_NAMES } from '../../../core/choices.ts'
import type { ListedDocument } from '../../../src/stock/documents/documents.ts'
import { type Place, type Tone, type Words, wordFor } from '../../frame/index.ts'

/** Has no `other` word, so that an unknown kind shows its code instead of a wrong name. */
export const DOCUMENT_KINDS: Words = {
  RECEIPT: { table: 'إذن استلام وارد', print: 'استلام وارد', workbook: 'إذن استلام وارد', tone: 'success' },
  ISSUE: { table: 'إذن صرف صادر', print: 'صرف صادر', workbook: 'إذن صرف صادر', tone: 'warning' },
  TRANSFER: { text: 'تحويل بين المستودعات', print: 'تحويل', tone: 'info' },
  ADJUSTMENT: { table: 'تسوية جردية', print: 'تسوية', workbook: 'تسوية مخزنية', tone: 'quiet' },
  COUNT: { text: 'جرد مخزني فعلي', workbook: 'جرد مخزني', tone: 'info' },
}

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
export function stateText(words: Words, document: Reversible, place: Place): string {
  const { reversal_document_number: reversal } = document
  return wordFor(words, stateOf(document), place) + (reversal ? ` بالسند ${reversal}` : '')
}

export const ITEM_TYPES = {
  FINISHED_GOODS: { text: ITEM_TYPE_NAMES.FINISHED_GOODS, choice: 'منتج تام الصنع', tone: 'success' },
  RAW_MATERIAL: { text: ITEM_TYPE_NAMES.RAW_MATERIAL, choice: 'مادة خام أولية', tone: 'warning' },
  SEMI_FINISHED: { text: ITEM_TYPE_NAMES.SEMI_FINISHED, choice: 'نصف مصنع / وسيط تجميعي', tone: 'info' },
  PACKAGING: { text: ITEM_TYPE_NAMES.PACKAGING, choice: 'تعبئة وتغليف', tone: 'quiet' },
  SERVICE: { text: ITEM_TYPE_NAMES.SERVICE, choice: 'خدمة / مصنعية تشغيل', tone: 'quiet' },
} as const satisfies Record<string, { text: string; choice: string; tone: Tone }>

export const ITEM_TYPE_WORDS: Words = { ...ITEM_TYPES, other: ITEM_TYPES.FINISHED_GOODS }

export const MOVE_TYPES: Words = {
  IN: { text: 'وارد (+)', print: 'وارد', tone: 'success' },
  OUT: { text: 'صادر (-)', print: 'صادر', tone: 'danger' },
  TRANSFER: { text: 'تحويل مخزني', print: 'تحويل', tone: 'info' },
  other: { text: 'تسوية', tone: 'quiet' },
}
