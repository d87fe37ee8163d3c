/** How sales and purchases differ, for invoices, returns and vouchers alike. */
import type { NewAccount } from '../ledger/chart/accounts.ts'
import type { GuaranteedCode } from '../ledger/chart/guaranteedChart.ts'

export type SideName = 'sales' | 'purchases'

/** The tables and names of a kind of document. */
export interface DocumentKind<Type extends string = string> {
  table: string
  lines: string
  idPrefix: string
  lineIdPrefix: string
  /** Used in stock moves, events and audit actions such as POST_SALES_INVOICE. */
  type: Type
  /** The entity type in the audit trail. */
  entity: string
}

/** Everything in which sales and purchases differ and which more than one kind of document needs. */
export interface TradeSide {
  name: SideName
  module: 'SALES' | 'PURCHASING'
  /** Also used for returns. */
  permission: 'sales.invoice' | 'purchasing.invoice'
  party: 'customer' | 'supplier'
  parties: 'customers' | 'suppliers'
  /** Columns of a document for its party, like `partyName`. */
  partyId: 'customer_id' | 'supplier_id'
  partyName: 'customer_name' | 'supplier_name'
  /** The name on invoices without a party. */
  unknownParty: string
  missingParty: string
  /** Codes of the accounts for documents without a party. The first one is created if neither exists. */
  sharedAccountCodes: readonly [GuaranteedCode, GuaranteedCode]
  /** Codes of the tax account in different charts, and the account to create if none exists. */
  taxAccounts: { codes: readonly string[]; toCreate: NewAccount }
  /** The column of a line with the unit price. */
  priceColumn: 'unit_price' | 'unit_cost'
  invoices: DocumentKind<'SALES_INVOICE' | 'PURCHASE_INVOICE'>
  /** The reference type of an invoice's journal entry. Its stock moves have another one. */
  invoiceEntry: 'SALES' | 'PURCHASE'
  returns: DocumentKind<'SALES_RETURN' | 'PURCHASE_RETURN'>
  /** The type of voucher that pays an invoice. */
  voucher: 'CUSTOMER_RECEIPT' | 'SUPPLIER_PAYMENT'
  /** Used in texts: "فاتورة مبيعات", "فاتورة المبيعات". */
  word: 'مبيعات' | 'مشتريات'
}

export const SIDES: Readonly<Record<SideName, TradeSide>> = {
  sales: {
    name: 'sales',
    module: 'SALES',
    permission: 'sales.invoice',
    party: 'customer',
    parties: 'customers',
    partyId: 'customer_id',
    partyName: 'customer_name',
    unknownParty: 'عميل نقدي',
    missingParty: 'العميل غير موجود.',
    sharedAccountCodes: ['122000', '122'],
    taxAccounts: {
      codes: ['233002', '233', '2200'],
      toCreate: {
        code: '233002',
        name_ar: 'ضريبة القيمة المضافة المستحقة (VAT)',
        type: 'LIABILITY',
        category: 'CURRENT_LIABILITY',
      },
    },
    priceColumn: 'unit_price',
    invoices: {
      table: 'sales_invoices',
      lines: 'sales_invoice_lines',
      idPrefix: 'sinv_',
      lineIdPrefix: 'sil_',
      type: 'SALES_INVOICE',
      entity: 'SalesInvoice',
    },
    invoiceEntry: 'SALES',
    returns: {
      table: 'sales_returns',
      lines: 'sales_return_lines',
      idPrefix: 'sret_',
      lineIdPrefix: 'srl_',
      type: 'SALES_RETURN',
      entity: 'SalesReturn',
    },
    voucher: 'CUSTOMER_RECEIPT',
    word: 'مبيعات',
  },
  purchases: {
    name: 'purchases',
    module: 'PURCHASING',
    permission: 'purchasing.invoice',
    party: 'supplier',
    parties: 'suppliers',
    partyId: 'supplier_id',
    partyName: 'supplier_name',
    unknownParty: 'مورد عام',
    missingParty: 'المورد غير موجود.',
    sharedAccountCodes: ['231000', '231'],
    taxAccounts: {
      codes: ['125000', '125', '233002', '2200'],
      toCreate: {
        code: '125000',
        name_ar: 'ضريبة القيمة المضافة على المدخلات',
        type: 'ASSET',
        category: 'CURRENT_ASSET',
      },
    },
    priceColumn: 'unit_cost',
    invoices: {
      table: 'purchase_invoices',
      lines: 'purchase_invoice_lines',
      idPrefix: 'pinv_',
      lineIdPrefix: 'pil_',
      type: 'PURCHASE_INVOICE',
      entity: 'PurchaseInvoice',
    },
    invoiceEntry: 'PURCHASE',
    returns: {
      table: 'purchase_returns',
      lines: 'purchase_return_lines',
      idPrefix: 'pret_',
      lineIdPrefix: 'prl_',
      type: 'PURCHASE_RETURN',
      entity: 'PurchaseReturn',
    },
    voucher: 'SUPPLIER_PAYMENT',
    word: 'مشتريات',
  },
}
