import { hasAnyKey, type Rights } from '../../core/permissions.ts'
import type { PermissionKey } from '../db/permissionCatalogue.ts'

interface GuardedAction {
  id: string
  titleAr: string
  titleEn: string
  /** The member of `erpModules` that opens the form. */
  action: string
  btnClass?: 'btn-primary' | 'btn-secondary'
  /** Any one of these rights is enough. */
  keys: readonly PermissionKey[]
}

export interface QuickAction extends Required<Omit<GuardedAction, 'keys'>> {
  action: (typeof ACTIONS)[number]['action']
}

const ACTIONS = [
  {
    id: 'create_sales_invoice',
    titleAr: '+ فاتورة مبيعات',
    titleEn: '+ Sales Invoice',
    action: 'openCreateSalesInvoiceModal',
    keys: ['sales.invoice.create'],
  },
  {
    id: 'create_customer',
    titleAr: '+ إضافة عميل',
    titleEn: '+ Add Customer',
    action: 'openAddCustomerModal',
    keys: ['sales.customer.create'],
  },
  {
    id: 'create_product',
    titleAr: '+ إضافة صنف',
    titleEn: '+ Add Product',
    action: 'openAddProductModal',
    keys: ['inventory.product.create'],
  },
  {
    id: 'create_warehouse',
    titleAr: '+ إضافة مستودع',
    titleEn: '+ Add Warehouse',
    action: 'openAddWarehouseModal',
    keys: ['inventory.warehouse.create', 'inventory.warehouse.manage', 'inventory.view'],
  },
  {
    id: 'create_receipt',
    titleAr: '+ سند استلام مخزني',
    titleEn: '+ Stock Receipt',
    action: 'openStockReceiptModal',
    keys: [
      'inventory.receipt.create',
      'warehouse.document.create',
      'inventory.warehouse.manage',
      'inventory.view',
    ],
  },
  {
    id: 'create_journal_entry',
    titleAr: '+ إضافة قيد يومية',
    titleEn: '+ Journal Voucher',
    action: 'openAddJournalEntryModal',
    keys: ['accounting.journal.create'],
  },
  {
    id: 'create_purchase_invoice',
    titleAr: '+ فاتورة مشتريات',
    titleEn: '+ Purchase Invoice',
    action: 'openCreatePurchaseInvoiceModal',
    keys: ['purchasing.invoice.create'],
  },
  {
    id: 'create_customer_receipt',
    titleAr: '+ سند قبض عميل',
    titleEn: '+ Customer Receipt',
    action: 'openAddCustomerReceiptModal',
    keys: ['accounting.journal.create', 'sales.invoice.create'],
  },
  {
    id: 'create_supplier_payment',
    titleAr: '+ سند صرف مورد',
    titleEn: '+ Supplier Payment',
    action: 'openAddSupplierPaymentModal',
    btnClass: 'btn-secondary',
    keys: ['accounting.journal.create', 'purchasing.invoice.create'],
  },
  {
    id: 'create_work_order',
    titleAr: '+ أمر إنتاج جديد',
    titleEn: '+ New Work Order',
    action: 'openCreateProductionOrderModal',
    keys: ['manufacturing.order.create'],
  },
] as const satisfies readonly GuardedAction[]

export function getAuthorizedQuickActions(viewer: Rights): QuickAction[] {
  return ACTIONS.filter(({ keys }) => hasAnyKey(viewer, keys)).map(({ keys, ...action }) => ({
    btnClass: 'btn-primary',
    ...action,
  }))
}
