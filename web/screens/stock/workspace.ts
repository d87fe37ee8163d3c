/** The stock workspace: products, warehouses, documents, moves and reports. */
import {
  badge,
  type CallButton,
  callButton,
  drawWorkspace,
  firstRecordMessage,
  openTab,
  type TabSpec,
  type Workspace,
} from '../../frame/index.ts'
import { callMember, html } from '../../kit/index.ts'
import { addMembers } from '../../shell/modules.ts'
import { isCurrentFiscalYearClosed } from '../fiscal/model.ts'
import type { InventoryTab } from './changes.ts'
import { drawLots, drawSerials } from './lots.ts'
import { newYearNote } from './newYear.ts'
import { drawReplenishment } from './replenishment.ts'

const RECEIPT: CallButton = { text: 'سند إضافة مخزنية', call: 'openStockReceiptModal' }
const ISSUE: CallButton = { text: 'سند صرف مخزني', call: 'openStockIssueModal' }

const TABS: readonly (TabSpec & { key: InventoryTab })[] = [
  {
    key: 'products',
    label: 'دليل الأصناف',
    rights: ['inventory.product.view'],
    list: 'products',
    path: 'products',
    empty: () =>
      firstRecordMessage(
        'دليل المنتجات خالي حالياً',
        'أضف أول منتج وحدد سعر التكلفة وسعر البيع ورصيد المخزن الأولي والمستودعات المخصصة.',
        { text: 'إضافة أول منتج', call: 'openAddProductModal' },
      ),
    failure: 'خطأ في تحميل المنتجات:',
  },
  {
    key: 'warehouses',
    label: 'المستودعات',
    rights: ['inventory.warehouse.view', 'inventory.product.view'],
    list: 'warehouses',
    path: 'warehouses',
    empty: () =>
      firstRecordMessage(
        'لا توجد مستودعات مسجلة',
        'قم بإنشاء مستودع رئيسي أو مستودعات فرعية لتتبع أرصدة الأصناف بدقة.',
        { text: 'إضافة أول مستودع', call: 'openAddWarehouseModal' },
      ),
    failure: 'خطأ في تحميل المستودعات:',
  },
  {
    key: 'documents',
    label: 'سندات المخازن',
    rights: ['inventory.warehouse.view', 'inventory.receipt.view'],
    list: 'warehouse_documents',
    path: 'warehouse-documents',
    empty: () =>
      firstRecordMessage(
        'سجل سندات ومستندات المخازن',
        `قم بإنشاء سند إضافة مخزنية لاستلام البضاعة أو سند صرف مخزني لصرف المواد لتوثيق حركة المواد بدقة وحوكمة كاملة. ${newYearNote()}`,
        RECEIPT,
        ISSUE,
      ),
    failure: 'خطأ في تحميل سندات المخازن:',
  },
  {
    key: 'moves',
    label: 'سجل الحركات',
    rights: ['inventory.transfer.view', 'inventory.movement.view'],
    list: 'stock_moves',
    path: 'stock-moves',
    empty: () =>
      firstRecordMessage(
        'لا توجد حركات مخزنية مسجلة',
        `تسجل الحركات تلقائياً عند ترحيل فواتير الشراء والبيع أو يدوياً عبر إذن الصرف والإضافة أو التحويل بين المخازن. ${newYearNote()}`,
        { text: 'حركة يدوية', call: 'openStockMoveModal' },
      ),
    failure: 'خطأ في تحميل حركات المخزون:',
  },
  {
    key: 'warehouse-movement-report',
    label: 'تقرير حركة وأرصدة المستودعات',
    rights: ['inventory.warehouse.view', 'accounting.report.view'],
    draw: (view) => callMember('renderWarehouseMovementReport', view),
  },
  { key: 'lots', rights: ['inventory.product.view'], draw: drawLots },
  { key: 'serials', rights: ['inventory.product.view'], draw: drawSerials },
  {
    key: 'replenishment',
    rights: ['purchasing.order.view', 'inventory.product.view'],
    draw: drawReplenishment,
  },
]

const WORKSPACE: Workspace = { area: 'inv-tab-content', switchTab: 'switchInvTab', tabs: TABS }

function renderInventory(view: HTMLElement): void {
  const isClosed = isCurrentFiscalYearClosed()
  drawWorkspace(view, WORKSPACE, 'products', {
    title: 'المخازن وإدارة المخزون (Inventory & Multi-Warehouse Management)',
    purpose: 'دليل الأصناف، المستودعات، سندات الإضافة والصرف المخزني، وسجل حركات المخزون',
    closed: isClosed && 'سندات وحركات المخازن للاطلاع فقط، وتم إيقاف الحركات الإضافية لحماية إقفال السنة.',
    actions: html`${callButton({ text: 'إضافة منتج جديد', call: 'openAddProductModal', isMain: true })}
      ${isClosed ? badge('حركات المخازن مقفلة', 'warning') : MOVEMENTS.map(callButton)}
      ${callButton({ text: 'مستودع جديد', call: 'openAddWarehouseModal' })}`,
  })
}

const MOVEMENTS: readonly CallButton[] = [
  RECEIPT,
  ISSUE,
  { text: 'التحويل بين المستودعات', call: 'openStockTransferModal', icon: 'transfer' },
]

const switchInvTab = (tab: InventoryTab, params?: object) => openTab(WORKSPACE, tab, params)

export const members = addMembers({ renderInventory, switchInvTab })
