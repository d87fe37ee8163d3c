/** The lists of products, stock moves, warehouses and warehouse documents. */
import { isMovable } from '../../../core/itemTypes.ts'
import { numberOrZero } from '../../../core/numbers.ts'
import { splitIntoPacks } from '../../../core/units.ts'
import type { ListedDocument } from '../../../src/stock/documents/documents.ts'
import type { ListedMove } from '../../../src/stock/moves/history.ts'
import type { ProductAnswer } from '../../../src/stock/products/products.ts'
import type { WarehouseAnswer } from '../../../src/stock/warehouses/warehouses.ts'
import { formatShortDate, moneyText } from '../../engines/index.ts'
import {
  badge,
  callButton,
  defineList,
  headerButton,
  numberText,
  roundDec,
  wordBadge,
} from '../../frame/index.ts'
import { type Html, html } from '../../kit/index.ts'
import { otherYearStockNote } from './newYear.ts'
import { formatProductUnit } from './units.ts'
import {
  DOCUMENT_KINDS,
  DOCUMENT_STATES,
  ITEM_TYPE_WORDS,
  MOVE_TYPES,
  purposeText,
  stateOf,
  stateText,
} from './wording.ts'

/** Rounded as shown, so that the total above the list equals the sum of its rows. */
const stockValue = ({ stock_quantity, cost_price }: ProductAnswer): number =>
  roundDec(numberOrZero(stock_quantity) * numberOrZero(cost_price))

const total = (rows: readonly ProductAnswer[], of: (row: ProductAnswer) => number): number =>
  rows.reduce((sum, row) => sum + of(row), 0)

type Packed = { unit: string | null; pack_unit: string | null; pieces_per_pack: number }

const hasPack = ({ pack_unit, pieces_per_pack }: Packed): boolean => Boolean(pack_unit) && pieces_per_pack > 1

/** The unit of a product, and how many of them a pack has. */
export const unitCell = (product: Packed): Html =>
  html`${formatProductUnit(product.unit)}${hasPack(product) && html`<small class="cell-note">1 ${product.pack_unit} = ${product.pieces_per_pack} ${formatProductUnit(product.unit)}</small>`}`

/** The stock in whole packs, with the rest in the product's own unit. */
export function packsText({ stock_quantity, unit, pack_unit, pieces_per_pack }: ProductAnswer): string {
  const { packs, loose } = splitIntoPacks(numberOrZero(stock_quantity), pieces_per_pack)
  return `≈ ${packs} ${pack_unit}${loose > 0 ? ` + ${numberText(loose)} ${formatProductUnit(unit)}` : ''}`
}

defineList<ProductAnswer>({
  name: 'products',
  searchPlaceholder: 'ابحث باسم المنتج أو الكود أو الباركود...',
  searchConfig: { nameFields: ['name', 'category'], codeFields: ['sku', 'barcode'] },
  sortDefaultField: 'created_at',
  sortDefaultDir: 'desc',
  sortTypes: { created_at: 'date' },
  sortFields: {
    name: 'اسم المنتج',
    sku: 'كود الصنف (SKU)',
    category: 'التصنيف',
    unit: 'وحدة القياس',
    cost_price: 'سعر التكلفة',
    sale_price: 'سعر البيع',
    stock_quantity: 'الكمية المتاحة',
    created_at: 'تاريخ الإضافة',
  },
  printTitle: 'دليل الأصناف والمنتجات',
  printSubtitle: 'قائمة الأصناف وأسعار البيع والتكلفة وأرصدة المخزون',
  outputRights: { export: 'inventory.product.export', print: 'inventory.product.view' },
  filenamePrefix: 'دليل_المنتجات',
  extraHeaderButtons: otherYearStockNote,
  getSummaryCards: (rows) => [
    { label: 'إجمالي الأصناف', value: `${rows.length} صنف` },
    {
      label: 'إجمالي رصيد المخزون',
      value: numberText(total(rows, ({ stock_quantity }) => numberOrZero(stock_quantity))),
    },
    { label: 'إجمالي قيمة المخزون', value: moneyText(total(rows, stockValue)) },
  ],
  columns: [
    {
      key: 'sku',
      label: { table: 'كود الصنف (SKU)', print: 'كود الصنف', workbook: 'كود الصنف (SKU)' },
      type: 'code',
      look: 'strong',
    },
    {
      key: 'name',
      label: 'اسم المنتج',
      cell: ({ name, item_type, is_active }) =>
        html`<span class="strong">${name}</span> ${wordBadge(ITEM_TYPE_WORDS, item_type)} ${!is_active && badge('مؤرشف', 'quiet')}`,
    },
    { key: 'category', label: 'التصنيف' },
    {
      key: 'unit',
      label: { table: 'الوحدة', print: 'الوحدة', workbook: 'وحدة القياس' },
      value: ({ unit }) => formatProductUnit(unit),
      cell: unitCell,
    },
    { key: 'cost_price', label: 'سعر التكلفة', type: 'cost' },
    { key: 'sale_price', label: 'سعر البيع', type: 'price', look: 'strong' },
    {
      key: 'stock_quantity',
      label: { table: 'الكمية المتاحة', print: 'الكمية', workbook: 'الكمية المتاحة' },
      type: 'quantity',
      total: true,
      look: (product) => {
        if (!isMovable(product)) return 'text-soft'
        const { stock_quantity, min_quantity } = product
        return `strong ${stock_quantity <= numberOrZero(min_quantity) ? 'text-danger' : 'text-success'}`
      },
      cell: (product) =>
        isMovable(product)
          ? html`${numberText(product.stock_quantity)}${hasPack(product) && html`<small class="cell-note" dir="rtl" title="الرصيد بالكرتونة والقطع">${packsText(product)}</small>`}`
          : '-',
    },
    {
      key: 'assigned_warehouses',
      label: { table: 'المستودعات المخصصة' },
      cell: ({ assigned_warehouses: warehouses }) =>
        warehouses.length > 0
          ? warehouses.map(
              ({ name, code, quantity }) =>
                html`${badge(`${name || code} (${numberText(quantity)})`, 'quiet', `الرصيد: ${numberText(quantity)}`)} `,
            )
          : 'غير مخصص',
    },
    {
      key: 'valuation',
      label: 'قيمة المخزون',
      type: 'money',
      value: stockValue,
      total: true,
      look: 'strong',
    },
  ],
  rowAttributes: ({ is_active }) => !is_active && html`class="archived"`,
  actions: ({ id, name, is_active }) => [
    {
      text: 'حركة الصنف',
      tooltip: 'عرض سجل حركة الصنف',
      call: 'openProductLedgerModal',
      args: [id],
    },
    { text: 'تعديل', icon: 'edit', call: 'openEditProductModal', args: [id] },
    is_active
      ? {
          text: 'حذف',
          tooltip: 'حذف المنتج',
          icon: 'delete',
          tone: 'danger',
          call: 'deleteProduct',
          args: [id, name],
        }
      : {
          text: 'تنشيط',
          tooltip: 'إلغاء الأرشفة وتنشيط المنتج',
          call: 'toggleProductActive',
          args: [id, true],
        },
  ],
  nothingFound: 'لا توجد منتجات تطابق بحثك عن',
})

defineList<ListedMove>({
  name: 'stock_moves',
  searchPlaceholder: 'ابحث برقم الحركة أو اسم المنتج...',
  searchConfig: { nameFields: ['product_name', 'notes'], codeFields: ['move_number', 'warehouse_name'] },
  sortDefaultField: 'move_date',
  sortDefaultDir: 'desc',
  sortFields: {
    move_date: 'التاريخ',
    move_number: 'رقم الحركة',
    product_name: 'اسم المنتج',
    warehouse_name: 'المستودع',
    type: 'نوع الحركة',
    quantity: 'الكمية',
    unit_cost: 'تكلفة الوحدة',
  },
  printTitle: 'سجل حركات المخزون',
  printSubtitle: 'تقرير حركات الوارد والصادر والتحويل المخزني',
  outputRights: null,
  filenamePrefix: 'حركات_المخزون',
  extraHeaderButtons: () => headerButton('حركة يدوية', 'openStockMoveModal', 'تسجيل حركة مخزنية يدوية'),
  columns: [
    { key: 'move_number', label: 'رقم الحركة', type: 'code', look: 'strong' },
    {
      key: 'move_date',
      label: 'التاريخ',
      type: 'date',
      value: ({ move_date, created_at }) => formatShortDate(move_date || created_at),
    },
    {
      key: 'product_name',
      label: { table: 'المنتج', print: 'المنتج', workbook: 'اسم المنتج' },
      look: 'strong',
    },
    { key: 'warehouse_name', label: 'المستودع', empty: 'الافتراضي' },
    {
      key: 'type',
      label: { table: 'نوع الحركة', print: 'النوع', workbook: 'نوع الحركة' },
      words: MOVE_TYPES,
    },
    { key: 'quantity', label: 'الكمية', type: 'quantity', total: true, look: 'strong' },
    {
      key: 'unit_cost',
      label: { table: 'تكلفة الوحدة', print: 'التكلفة', workbook: 'تكلفة الوحدة' },
      type: 'money',
    },
    { key: 'notes', label: { table: 'الملاحظات', workbook: 'الملاحظات' }, empty: '-', look: 'text-soft' },
  ],
  actions: ({ id }) => [
    {
      text: 'عرض الحركة',
      tooltip: 'عرض تفاصيل حركة المخزون',
      icon: 'view',
      call: 'openStockMovementDetailsModal',
      args: [id],
    },
  ],
  nothingFound: 'لا توجد حركات مخزنية تطابق بحثك عن',
})

const STATE = { 1: 'نشط', 0: 'معطّل' } as const

defineList<WarehouseAnswer>({
  name: 'warehouses',
  searchPlaceholder: 'ابحث باسم أو كود المستودع...',
  searchConfig: { nameFields: ['name', 'branch_name', 'location'], codeFields: ['code'] },
  sortDefaultField: 'created_at',
  sortDefaultDir: 'desc',
  sortTypes: { created_at: 'date' },
  sortFields: {
    name: 'اسم المستودع',
    code: 'كود المستودع',
    branch_name: 'الفرع',
    products_count: 'الأصناف المتوفرة',
    total_stock_quantity: 'إجمالي الرصيد',
    created_at: 'تاريخ الإنشاء',
  },
  printTitle: 'دليل المستودعات والمخازن',
  printSubtitle: 'قائمة المستودعات وفروعها والأرصدة الإجمالية',
  outputRights: null,
  filenamePrefix: 'دليل_المستودعات',
  columns: [
    { key: 'code', label: 'كود المستودع', type: 'code', look: 'strong' },
    {
      key: 'name',
      label: 'اسم المستودع',
      value: ({ name, is_default }, medium) =>
        medium === 'workbook' && is_default ? `${name} (افتراضي)` : name,
      cell: ({ name, is_default, account_code, account_name }) =>
        html`<span class="strong">${name}</span> ${is_default ? badge('افتراضي', 'success') : ''}
          ${account_code && badge(account_code, 'warning', account_name || 'حساب مراقبة المخزون')}`,
    },
    { key: 'branch_name', label: 'الفرع', empty: 'المركز الرئيسي' },
    {
      key: 'location',
      label: { table: 'الموقع / العنوان', print: 'الموقع', workbook: 'الموقع / العنوان' },
      empty: '-',
      look: 'text-soft',
    },
    {
      key: 'products_count',
      label: { table: 'الأصناف المتوفرة', print: 'الأصناف', workbook: 'الأصناف المتوفرة' },
      type: 'quantity',
      total: true,
      cell: ({ products_count }) => `${numberText(products_count)} صنف`,
    },
    {
      key: 'total_stock_quantity',
      label: { table: 'إجمالي رصيد الوحدات', print: 'إجمالي الرصيد', workbook: 'إجمالي رصيد الوحدات' },
      type: 'quantity',
      total: true,
      look: 'strong text-success',
      cell: ({ total_stock_quantity }) => `${numberText(total_stock_quantity)} وحدة`,
    },
    {
      key: 'is_active',
      label: 'الحالة',
      value: ({ is_active }) => STATE[is_active ? 1 : 0],
      cell: ({ is_active }) => badge(STATE[is_active ? 1 : 0], is_active ? 'success' : 'quiet'),
    },
  ],
  actions: ({ id, name, is_active, is_default }) => [
    { text: 'رصيد الأصناف', call: 'openWarehouseStockModal', args: [id] },
    { text: 'تعديل', icon: 'edit', call: 'openEditWarehouseModal', args: [id] },
    !is_default && {
      text: is_active ? 'تعطيل' : 'تفعيل',
      call: 'openToggleWarehouseModal',
      args: [id, !is_active, name],
    },
    !is_default && { text: 'حذف', icon: 'delete', tone: 'danger', call: 'deleteWarehouse', args: [id, name] },
  ],
  nothingFound: 'لا توجد مستودعات تطابق بحثك عن',
})

defineList<ListedDocument>({
  name: 'warehouse_documents',
  searchPlaceholder: 'ابحث برقم السند أو اسم المستودع أو الملاحظات...',
  searchConfig: {
    nameFields: ['source_warehouse_name', 'destination_warehouse_name', 'notes', 'reason'],
    codeFields: ['document_number'],
  },
  sortDefaultField: 'document_date',
  sortDefaultDir: 'desc',
  sortFields: {
    document_number: 'رقم السند',
    document_date: 'تاريخ السند',
    doc_type: 'نوع السند',
    purpose: 'الغرض',
    source_warehouse_name: 'المستودع المصدر',
    destination_warehouse_name: 'المستودع الوجهة',
    total_amount: 'إجمالي القيمة',
    status: 'حالة السند',
  },
  printTitle: 'سجل سندات ومستندات المخازن',
  printSubtitle: 'سندات الإضافة والصرف والتحويل والتسوية المخزنية',
  printOrientation: 'landscape',
  outputRights: null,
  filenamePrefix: 'سندات_المستودعات',
  extraHeaderButtons: () => html`${headerButton('إضافة مخزنية', 'openStockReceiptModal')}
    ${callButton({ text: 'صرف مخزني', call: 'openStockIssueModal' })}`,
  columns: [
    { key: 'document_number', label: 'رقم السند', type: 'code', look: 'strong' },
    {
      key: 'doc_type',
      label: { table: 'النوع', print: 'النوع', workbook: 'نوع السند' },
      words: DOCUMENT_KINDS,
    },
    { key: 'purpose', label: 'الغرض', value: purposeText, empty: '-' },
    {
      key: 'document_date',
      label: { table: 'التاريخ', print: 'التاريخ', workbook: 'تاريخ السند' },
      type: 'date',
    },
    {
      key: 'source_warehouse_name',
      label: { table: 'المستودع المصدر', print: 'المصدر', workbook: 'المستودع المصدر' },
      empty: '-',
    },
    {
      key: 'destination_warehouse_name',
      label: { table: 'المستودع الوجهة', print: 'الوجهة', workbook: 'المستودع الوجهة' },
      empty: '-',
    },
    {
      key: 'status',
      label: 'الحالة',
      value: (document, medium) => stateText(DOCUMENT_STATES, document, medium),
      cell: (document) => {
        const { reversal_document_number: reversal } = document
        return html`${wordBadge(DOCUMENT_STATES, stateOf(document))}
          ${reversal && html`<small class="cell-note">بالسند <bdi>${reversal}</bdi></small>`}`
      },
    },
    {
      key: 'total_amount',
      label: { table: 'إجمالي القيمة', print: 'القيمة', workbook: 'إجمالي القيمة' },
      type: 'money',
      total: 'workbook',
      look: 'strong',
    },
  ],
  actions: ({ id, status, reversal_document_id }) => [
    { text: 'عرض', icon: 'view', call: 'openViewWarehouseDocModal', args: [id] },
    status === 'DRAFT' && { text: 'اعتماد', call: 'handleApproveWarehouseDoc', args: [id] },
    status === 'APPROVED' && {
      text: 'ترحيل',
      tone: 'primary',
      call: 'handlePostWarehouseDoc',
      args: [id],
    },
    ['DRAFT', 'APPROVED'].includes(status) && {
      text: 'إلغاء المسودة',
      icon: 'delete',
      tone: 'danger',
      call: 'handleDiscardWarehouseDoc',
      args: [id],
    },
    status === 'POSTED' &&
      !reversal_document_id && {
        text: 'عكس وإلغاء',
        icon: 'undo',
        tone: 'danger',
        call: 'handleReverseWarehouseDoc',
        args: [id],
      },
  ],
  nothingFound: 'لا توجد سندات مخزنية تطابق بحثك عن',
})
