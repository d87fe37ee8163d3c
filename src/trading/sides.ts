import type { NewAccount } from '../ledger/chart/accounts.ts'
import type { GuaranteedCode } from '../ledger/chart/guaranteedChart.ts'

export type SideName = 'sales' | 'purchases'

/** A kind of document, with its lines in a table of their own. */
export interface DocumentKind<Type extends string = string> {
  table: string
  lines: string
  idPrefix: string
  lineIdPrefix: string
  /** How stock moves name it, and the events and acts on it: POST_SALES_INVOICE. */
  type: Type
  /** How the audit trail names it. */
  entity: string
}

/** All that sales and purchases differ in, as far as more than one kind of document asks. */
export interface TradeSide {
  name: SideName
  module: 'SALES' | 'PURCHASING'
  /** Returns are made by whoever makes invoices. */
  permission: 'sales.invoice' | 'purchasing.invoice'
  party: 'customer' | 'supplier'
  parties: 'customers' | 'suppliers'
  /** The columns of a document that name the party. */
  partyId: 'customer_id' | 'supplier_id'
  partyName: 'customer_name' | 'supplier_name'
  /** Who stands on an invoice that names nobody. */
  unknownParty: string
  missingParty: string
  /** Where it is booked what is owed by, or to, a party without an account; the first is made if need be. */
  partyAccounts: readonly [GuaranteedCode, GuaranteedCode]
  /** Where the tax is booked, by the codes of several charts, and the account that is made where there is none. */
  taxAccounts: { codes: readonly string[]; made: NewAccount }
  /** What a line calls the price of its unit. */
  rate: 'unit_price' | 'unit_cost'
  invoices: DocumentKind<'SALES_INVOICE' | 'PURCHASE_INVOICE'>
  /** The type of an invoice's entry, which is not that of its stock moves. */
  invoiceEntry: 'SALES' | 'PURCHASE'
  returns: DocumentKind<'SALES_RETURN' | 'PURCHASE_RETURN'>
  /** The voucher with which an invoice is paid. */
  voucher: 'CUSTOMER_RECEIPT' | 'SUPPLIER_PAYMENT'
  /** Stands in texts: "فاتورة مبيعات", "فاتورة المبيعات". */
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
    partyAccounts: ['122000', '122'],
    taxAccounts: {
      codes: ['233002', '233', '2200'],
      made: {
        code: '233002',
        name_ar: 'ضريبة القيمة المضافة المستحقة (VAT)',
        type: 'LIABILITY',
        category: 'CURRENT_LIABILITY',
      },
    },
    rate: 'unit_price',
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
    partyAccounts: ['231000', '231'],
    taxAccounts: {
      codes: ['125000', '125', '233002', '2200'],
      made: {
        code: '125000',
        name_ar: 'ضريبة القيمة المضافة على المدخلات',
        type: 'ASSET',
        category: 'CURRENT_ASSET',
      },
    },
    rate: 'unit_cost',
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
