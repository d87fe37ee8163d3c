/** The lists of sales and purchase returns. */
import type { ListedReturn } from '../../../../src/trading/returns/reading.ts'
import { defineList, type Words, wordBadge } from '../../../frame/index.ts'
import { html } from '../../../kit/index.ts'
import { hasPermission } from '../../../shell/session.ts'
import { SIDES, type Side } from '../sides.ts'
import { stateWord } from './state.ts'

interface ListOfSide {
  name: string
  searchPlaceholder: string
  printTitle: string
  printSubtitle: string
  filenamePrefix: string
  nothingFound: string
  atOnce: string
  onAccount: string
}

const LISTS: Record<Side, ListOfSide> = {
  sales: {
    name: 'sales_returns',
    searchPlaceholder: 'ابحث برقم المردود أو الفاتورة الأصلية أو اسم العميل...',
    printTitle: 'سجل مردودات المبيعات',
    printSubtitle: 'إشعارات دائنة لمردودات المبيعات وضريبة القيمة المضافة',
    filenamePrefix: 'مردودات_المبيعات',
    nothingFound: 'لا توجد مردودات مبيعات تطابق بحثك عن',
    atOnce: 'سداد نقدي فوري',
    onAccount: 'إشعار دائن بالحساب',
  },
  purchases: {
    name: 'purchase_returns',
    searchPlaceholder: 'ابحث برقم المردود أو الفاتورة الأصلية أو اسم المورد...',
    printTitle: 'سجل مردودات المشتريات',
    printSubtitle: 'إشعارات مدينة لمردودات المشتريات للموردين',
    filenamePrefix: 'مردودات_المشتريات',
    nothingFound: 'لا توجد مردودات مشتريات تطابق بحثك عن',
    atOnce: 'استرداد نقدي فوري',
    onAccount: 'إشعار مدين بالحساب',
  },
}

export const RETURN_STATES: Words = {
  CANCELLED: stateWord('ملغي', 'quiet'),
  POSTED: stateWord('مرحل ومسوى', 'success'),
  other: stateWord('مسودة', 'warning'),
}

/** A correction cancels the return and posts a new one, so it needs these rights besides the one to cancel. */
export const mayReplace = (side: Side): boolean =>
  hasPermission(SIDES[side].keys.create) && hasPermission(SIDES[side].keys.post)

const isInTotal = ({ status }: ListedReturn): boolean => status !== 'CANCELLED'

for (const side of ['sales', 'purchases'] as const) {
  const list = LISTS[side]
  const { party, partyLabel, unknownParty, keys, returnCalls: calls } = SIDES[side]
  defineList<ListedReturn>({
    name: list.name,
    searchPlaceholder: list.searchPlaceholder,
    searchConfig: {
      nameFields: [`${party}_name`],
      codeFields: ['return_number', 'original_invoice_number'],
    },
    sortDefaultField: 'return_date',
    sortDefaultDir: 'desc',
    sortFields: {
      return_date: 'التاريخ',
      return_number: 'رقم المردود',
      original_invoice_number: 'الفاتورة الأصلية',
      [`${party}_name`]: partyLabel,
      total_amount: 'صافي المردود',
      status: 'الحالة',
    },
    printTitle: list.printTitle,
    printSubtitle: list.printSubtitle,
    outputRights: keys,
    filenamePrefix: list.filenamePrefix,
    columns: [
      { key: 'return_number', label: 'رقم المردود', type: 'code', look: 'strong text-danger' },
      { key: 'original_invoice_number', label: 'الفاتورة الأصلية', type: 'code' },
      { key: 'return_date', label: 'التاريخ', type: 'date' },
      { key: `${party}_name` as const, label: partyLabel, empty: unknownParty, look: 'strong' },
      { key: 'warehouse_name', label: { table: 'المستودع' }, look: 'text-soft' },
      {
        key: 'subtotal',
        label: { table: 'المجموع', print: 'المجموع', workbook: 'المجموع قبل الضريبة' },
        type: 'money',
        total: true,
        isInTotal,
      },
      {
        key: 'tax_amount',
        label: { table: 'ضريبة VAT', print: 'الضريبة', workbook: 'ضريبة VAT' },
        type: 'money',
        total: true,
        isInTotal,
        look: 'text-soft',
      },
      {
        key: 'discount_amount',
        label: { print: 'الخصم', workbook: 'الخصم المردود' },
        type: 'money',
        total: true,
        isInTotal,
      },
      {
        key: 'total_amount',
        label: { table: 'صافي المردود', print: 'الإجمالي', workbook: 'صافي المردود' },
        type: 'money',
        total: true,
        isInTotal,
        look: side === 'sales' ? 'strong text-danger' : 'strong',
      },
      {
        key: 'status',
        label: 'الحالة',
        words: RETURN_STATES,
        cell: (returned) =>
          html`${wordBadge(RETURN_STATES, returned.status)}<small class="cell-note ${returned.refund_method === 'CASH' ? 'text-success' : 'text-soft'}">${refundOf(list, returned)}</small>`,
      },
    ],
    actions: ({ id, status, return_number }) => [
      { text: 'عرض', icon: 'view', call: calls.view, args: [id] },
      { text: 'طباعة', icon: 'print', call: calls.print, args: [id] },
      status === 'DRAFT' && { text: 'ترحيل', tone: 'primary', call: calls.post, args: [id] },
      status === 'POSTED' &&
        mayReplace(side) && { text: 'تصحيح', icon: 'edit', call: calls.correct, args: [id] },
      status !== 'CANCELLED' && {
        text: 'إلغاء',
        icon: 'close',
        tone: 'danger',
        call: calls.cancel,
        args: [id, return_number, status],
      },
    ],
    nothingFound: list.nothingFound,
  })
}

function refundOf({ atOnce, onAccount }: ListOfSide, returned: ListedReturn): string {
  const { refund_method, refund_account_name, payment_voucher_number: voucher } = returned
  if (refund_method !== 'CASH') return onAccount
  return `${refund_account_name || atOnce}${voucher ? ` (${voucher})` : ''}`
}
