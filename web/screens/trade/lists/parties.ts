/** The lists of customers and suppliers. */
import type { PermissionKey } from '../../../../src/db/permissionCatalogue.ts'
import type { Party } from '../../../../src/parties/kinds.ts'
import { badge, defineList } from '../../../frame/index.ts'
import { type Html, html } from '../../../kit/index.ts'

type Kind = 'Customer' | 'Supplier'

interface Directory {
  list: 'customers' | 'suppliers'
  kind: 'CUSTOMER' | 'SUPPLIER'
  nameLabel: string
  codeLabel: string
  balanceLabel: string
  searchPlaceholder: string
  printTitle: string
  printSubtitle: string
  /** The right for exporting and for printing. */
  outputRight: PermissionKey
  filenamePrefix: string
  nothingFound: string
  calls: { edit: `openEdit${Kind}Modal`; remove: `delete${Kind}` }
  sortsByTaxNumber?: true
  /** Badges that say whether the party is foreign, and name its own ledger accounts. */
  marks(party: Party): Html
}

const isOneOf = (code: string | null | undefined, ...names: string[]): boolean =>
  names.includes(String(code ?? '').toUpperCase())

const DIRECTORIES: readonly Directory[] = [
  {
    list: 'customers',
    kind: 'CUSTOMER',
    nameLabel: 'اسم العميل',
    codeLabel: 'كود العميل',
    balanceLabel: 'الرصيد المستحق',
    searchPlaceholder: 'ابحث باسم العميل أو الكود أو الهاتف...',
    printTitle: 'دليل العملاء',
    printSubtitle: 'سجل العملاء والبيانات الضريبية والأرصدة المستحقة',
    filenamePrefix: 'دليل_العملاء',
    outputRight: 'sales.customer.export',
    nothingFound: 'لا يوجد عملاء يطابقون بحثك عن',
    calls: { edit: 'openEditCustomerModal', remove: 'deleteCustomer' },
    marks: ({ sector, account_code, advance_account_code: advance }) => html`
      ${isOneOf(sector, 'GOVERNMENT', 'EXTERNAL', 'FOREIGN') ? badge('خارجي', 'warning') : badge('محلي', 'quiet')}
      ${account_code && badge(account_code, 'warning', 'كود الحساب المالي')}
      ${advance && badge(`مقدم: ${advance}`, 'success', 'حساب دفعات مقدمة (233001)')}`,
  },
  {
    list: 'suppliers',
    kind: 'SUPPLIER',
    nameLabel: 'اسم المورد',
    codeLabel: 'كود المورد',
    balanceLabel: 'المستحق للمورد',
    searchPlaceholder: 'ابحث باسم المورد أو الكود أو الهاتف...',
    printTitle: 'دليل الموردين',
    printSubtitle: 'سجل الموردين والأرصدة المستحقة وبيانات الاتصال',
    filenamePrefix: 'دليل_الموردين',
    outputRight: 'purchasing.supplier.export',
    nothingFound: 'لا يوجد موردون يطابقون بحثك عن',
    calls: { edit: 'openEditSupplierModal', remove: 'deleteSupplier' },
    sortsByTaxNumber: true,
    marks: ({ supplier_type, account_code, account_name }) => html`
      ${isOneOf(supplier_type, 'FOREIGN') ? badge('مورد خارجي', 'info') : badge('مورد محلي', 'quiet')}
      ${account_code && badge(account_code, 'warning', `كود الحساب المالي: ${account_name ?? ''}`)}`,
  },
]

for (const directory of DIRECTORIES) {
  const { nameLabel, codeLabel, balanceLabel, marks, calls } = directory
  defineList<Party>({
    name: directory.list,
    searchPlaceholder: directory.searchPlaceholder,
    searchConfig: { nameFields: ['name', 'address'], codeFields: ['code', 'phone', 'tax_number'] },
    sortDefaultField: 'name',
    sortDefaultDir: 'asc',
    sortFields: {
      name: nameLabel,
      code: codeLabel,
      balance: balanceLabel,
      phone: 'رقم الهاتف',
      ...(directory.sortsByTaxNumber ? { tax_number: 'الرقم الضريبي' } : {}),
    },
    printTitle: directory.printTitle,
    printSubtitle: directory.printSubtitle,
    outputRights: { export: directory.outputRight, print: directory.outputRight },
    filenamePrefix: directory.filenamePrefix,
    columns: [
      {
        key: 'code',
        label: { table: 'الكود', print: codeLabel, workbook: codeLabel },
        type: 'code',
        cell: (party) => html`<span class="strong">${party.code}</span> ${marks(party)}`,
      },
      { key: 'name', label: nameLabel, look: 'strong' },
      { key: 'phone', label: 'الهاتف', empty: '-', look: 'code' },
      { key: 'tax_number', label: 'الرقم الضريبي', empty: '-', look: 'code' },
      { key: 'address', label: { table: 'العنوان', workbook: 'العنوان' }, empty: '-' },
      {
        key: 'balance',
        label: balanceLabel,
        type: 'money',
        total: true,
        look: ({ balance }) => `strong ${balance > 0 ? 'text-danger' : 'text-success'}`,
      },
    ],
    actions: ({ id, account_id, name }) => [
      {
        text: 'حركة الحساب',
        tooltip: 'عرض كشف حركة الحساب المالي',
        call: 'openPartnerAccountActivityModal',
        args: [directory.kind, id, account_id ?? '', name],
      },
      { text: 'تعديل', icon: 'edit', call: calls.edit, args: [id] },
      { text: 'حذف', icon: 'delete', tone: 'danger', call: calls.remove, args: [id, name] },
    ],
    nothingFound: directory.nothingFound,
  })
}
