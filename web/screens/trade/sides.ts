/** The texts, paths, rights and member names in which sales and purchases differ on screen. */
import type { PermissionKey } from '../../../src/db/permissionCatalogue.ts'
import type { AccountingMutation } from '../accounting/changes.ts'

export type Side = 'sales' | 'purchases'

/** The tabs of both workspaces. Their keys are arguments of `switchSalesTab` and `switchPurchTab`. */
export type TradeTab = 'invoices' | 'returns' | 'customers' | 'suppliers'

/** How the names of `erpModules` members call the sides. */
export type SideName = 'Sales' | 'Purchase'

export interface TradeSide {
  side: Side
  /** The address of its workspace, after "#/". */
  route: 'sales' | 'purchasing'
  switchTab: 'switchSalesTab' | 'switchPurchTab'
  partiesTab: TradeTab
  /** The prefix of the party's fields, such as `customer_id`. */
  party: 'customer' | 'supplier'
  partyLabel: string
  /** Shown in place of a missing customer or supplier. */
  unknownParty: string
  /** Paths below /api/tenant/. */
  paths: { invoices: string; returns: string; parties: string }
  /** The members of `erpModules` for the actions on a return. */
  returnCalls: {
    view: `openView${SideName}ReturnModal`
    print: `open${SideName}ReturnPrintPreview`
    post: `post${SideName}Return`
    correct: `openCorrect${SideName}ReturnModal`
    cancel: `openCancel${SideName}ReturnModal`
  }
  keys: Record<'view' | 'create' | 'post' | 'cancel' | 'export' | 'print', PermissionKey>
  /** The kind of change that the accounting screens are notified of. */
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
    unknownParty: 'عميل نقدي',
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
    unknownParty: 'مورد عام',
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
