import assert from 'node:assert/strict'
import { it } from 'node:test'
import { columnTotal, shownValue } from '../../../engines/columns.ts'
import { moduleConfigs } from '../../../frame/lists/definition.ts'
import { erpModules } from '../../../shell/modules.ts'
import './index.ts'

const NO_SEARCH = { text: '', mode: 'all' } as const

/** The values of a row in print and workbook, by column heading. */
function reported(name: string, row: object) {
  const { printColumns = [], exportColumns = [] } = moduleConfigs[name] ?? {}
  const [print, workbook] = [printColumns, exportColumns].map((columns) =>
    Object.fromEntries(columns.map((column) => [column.label, shownValue(column, row)])),
  )
  return { print, workbook }
}

it('an opening entry has different labels on screen, in print and in a workbook', () => {
  const entry = {
    entry_number: 'OP-2026-0001',
    date: '2026-01-01',
    description: '',
    status: 'POSTED',
    total_debit: 10,
    total_credit: 10,
    fiscal_year_name: '2026',
    period_name: null,
  }
  const amounts = { 'إجمالي المدين': 'EGP\u00a010.00', 'إجمالي الدائن': 'EGP\u00a010.00' }
  assert.deepEqual(reported('opening_journal_entries', entry), {
    print: {
      'رقم القيد': 'OP-2026-0001',
      التاريخ: '2026-01-01',
      البيان: '-',
      ...amounts,
      الحالة: 'مرحل',
    },
    workbook: {
      'رقم القيد': 'OP-2026-0001',
      التاريخ: '2026-01-01',
      'السنة المالية': '2026',
      'الفترة المحاسبية': '-',
      البيان: '',
      الملاحظات: '-',
      ...amounts,
      الحالة: 'مرحل ومقيد',
    },
  })
  const table = `${moduleConfigs.opening_journal_entries?.renderTable([entry], NO_SEARCH)}`
  assert.match(table, /قيد أرصدة افتتاحية.*مرحل للأستاذ ✓/s)
  const debit = moduleConfigs.opening_journal_entries?.printColumns.find(({ key }) => key === 'total_debit')
  assert.equal(debit?.total && columnTotal(debit, [entry, entry]), 20)
})

it('a receipt adds money and a payment takes it', () => {
  for (const [type, amount] of [
    ['CUSTOMER_RECEIPT', /text-success.*\+EGP/s],
    ['SUPPLIER_PAYMENT', /text-danger.*-EGP/s],
  ] as const) {
    const voucher = { id: 'v', type, amount: 10, status: 'POSTED' }
    assert.match(`${moduleConfigs.payments?.renderTable([voucher], NO_SEARCH)}`, amount)
  }
})

it('the chart is a tree on screen and a list of codes in print', () => {
  const account = {
    id: 'a',
    code: '1220001',
    name_ar: 'عميل <1>',
    name_en: '',
    type: 'ASSET',
    is_posting: 1,
    is_active: 0,
  }
  Object.assign(erpModules, { openEditAccountModal() {}, deleteAccount() {} })
  assert.deepEqual(reported('accounts', account).workbook, {
    'كود الحساب': '1220001',
    'اسم الحساب': 'عميل <1>',
    'الاسم الإنجليزي': '-',
    'طبيعة الحساب': 'مدين',
    القائمة: 'المركز المالي',
    المستوى: '4',
    'نوع الحساب': 'فرعي',
  })
  const table = `${moduleConfigs.accounts?.renderTable([account], { text: ' 122 ', mode: 'code' })}`
  const [root = '', group = '', row = ''] = table.split('<tbody>')[1]?.split('</tr>') ?? []
  assert.match(
    row,
    /found.*faded.*--depth: 2.*عميل &lt;1&gt;.*الأصل: 12 - أصول متداولة.*openEditAccountModal.*deleteAccount/s,
  )
  assert.match(row, />3</)
  assert.match(root, /toggleAccountTreeNode.*__tree_root_1/)
  assert.doesNotMatch(root + group, /AccountModal|deleteAccount/)
})
