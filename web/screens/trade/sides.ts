/** What selling and buying differ in on screen. Every part of the trade screens reads its texts and names here. */
import type { PermissionKey } from '../../../src/db/permissionCatalogue.ts'
import type { AccountingMutation } from '../accounting/state.ts'

export type Side = 'sales' | 'purchases'

/** The tabs of both workspaces. That of the parties bears their name. */
export type TradeTab = 'invoices' | 'returns' | 'customers' | 'suppliers'

export interface TradeSide {
  side: Side
  /** The address of its workspace, after "#/". */
  route: 'sales' | 'purchasing'
  /** The member of `erpModules` that opens a tab of its workspace. */
  switchTab: 'switchSalesTab' | 'switchPurchTab'
  partiesTab: TradeTab
  /** With whom one trades there: how his fields begin, what he is called, and what stands for nobody in particular. */
  party: 'customer' | 'supplier'
  partyLabel: string
  nobody: string
  /** Paths below /api/tenant/. */
  paths: { invoices: string; returns: string; parties: string }
  /** The members of `erpModules` for what can be done with a return. */
  returnCalls: Record<'view' | 'print' | 'post' | 'correct' | 'cancel', string>
  keys: Record<'view' | 'create' | 'post' | 'cancel' | 'export' | 'print', PermissionKey>
  /** What the books are told when an invoice or a return has changed them. */
  mutation(
    document: 'invoice' | 'return',
    act: 'create' | 'edit' | 'post' | 'void' | 'cancel',
  ): AccountingMutation
}

export const SIDES: Record<Side, TradeSide> = {
  sales: {
    side: 'sales',
    route: 'sales',
    switchTab: 'switchSalesTab',
    partiesTab: 'customers',
    party: 'customer',
    partyLabel: 'العميل',
    nobody: 'عميل نقدي',
    paths: { invoices: 'sales-invoices', returns: 'sales-returns', parties: 'customers' },
    returnCalls: {
      view: 'openViewSalesReturnModal',
      print: 'openSalesReturnPrintPreview',
      post: 'postSalesReturn',
      correct: 'openCorrectSalesReturnModal',
      cancel: 'openCancelSalesReturnModal',
    },
    keys: {
      view: 'sales.invoice.view',
      create: 'sales.invoice.create',
      post: 'sales.invoice.post',
      cancel: 'sales.invoice.cancel',
      export: 'sales.invoice.export',
      print: 'sales.invoice.print',
    },
    mutation: (document, act) => `sales-${document}-${act}` as AccountingMutation,
  },
  purchases: {
    side: 'purchases',
    route: 'purchasing',
    switchTab: 'switchPurchTab',
    partiesTab: 'suppliers',
    party: 'supplier',
    partyLabel: 'المورد',
    nobody: 'مورد عام',
    paths: { invoices: 'purchase-invoices', returns: 'purchase-returns', parties: 'suppliers' },
    keys: {
      view: 'purchasing.invoice.view',
      create: 'purchasing.invoice.create',
      post: 'purchasing.invoice.post',
      cancel: 'purchasing.invoice.cancel',
      export: 'purchasing.invoice.export',
      print: 'purchasing.invoice.print',
    },
    returnCalls: {
      view: 'openViewPurchaseReturnModal',
      print: 'openPurchaseReturnPrintPreview',
      post: 'postPurchaseReturn',
      correct: 'openCorrectPurchaseReturnModal',
      cancel: 'openCancelPurchaseReturnModal',
    },
    mutation: (document, act) => `purchase-${document}-${act}` as AccountingMutation,
  },
}
