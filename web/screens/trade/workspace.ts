/** The workspaces of sales and of purchasing: their invoices, returns, and customers or suppliers. */
import type { PaymentVoucherFields } from '../../../src/trading/invoices/payment.ts'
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
import { askToConfirm, callApi, hasMember, html, showToast, submitWithToast } from '../../kit/index.ts'
import { addMembers } from '../../shell/modules.ts'
import { tabAfterAction } from '../../shell/router.ts'
import { withRight } from '../../shell/session.ts'
import { isCurrentFiscalYearClosed } from '../fiscal/model.ts'
import { tradeChanged } from './changes.ts'
import { loadInvoice } from './documents/invoice.ts'
import { SIDES, type Side, type TradeTab } from './sides.ts'
import { unpaidQuestion } from './unpaid.ts'

type HeadButton = CallButton & {
  /** Hidden while a closed fiscal year is shown. */
  needsOpenYear?: true
}

interface Texts {
  title: string
  subtitle: string
  closedNotice: string
  closedBadge: string
  buttons: readonly HeadButton[]
  postQuestion: string
  posted: string
}

const TEXTS: Record<Side, Texts> = {
  sales: {
    title: 'المبيعات والعملاء (Sales & Customers)',
    subtitle: 'إصدار فواتير المبيعات، خصم المخزون التلقائي، ومتابعة مديونيات العملاء',
    closedNotice:
      'كافة فواتير المبيعات المعروضة للاطلاع فقط، وتم إيقاف تسجيل فواتير أو مردودات جديدة لحماية إقفال السنة.',
    closedBadge: 'فواتير البيع مقفلة',
    buttons: [
      {
        text: 'إنشاء فاتورة مبيعات',
        call: 'openCreateSalesInvoiceModal',
        isMain: true,
        needsOpenYear: true,
      },
      {
        text: 'إنشاء فاتورة مردود مبيعات',
        icon: 'return',
        call: 'openCreateSalesReturnModal',
        needsOpenYear: true,
      },
      { text: 'إضافة عميل جديد', call: 'openAddCustomerModal' },
    ],
    postQuestion:
      'ترحيل الفاتورة سيقوم بخصم المنتجات من المخزون، زيادة رصيد العميل، وإنشاء قيد مبيعات مزدوج في دفتر الأستاذ. هل تود المتابعة؟',
    posted: 'تم ترحيل فاتورة المبيعات وتحديث المخزون والقيود بنجاح.',
  },
  purchases: {
    title: 'المشتريات والموردين (Purchasing & Suppliers)',
    subtitle: 'فواتير الشراء، إضافة البضاعة للمخزن آلياً، ومتابعة التزامات الموردين',
    closedNotice:
      'كافة فواتير المشتريات المعروضة للاطلاع فقط، وتم إيقاف تسجيل فواتير أو مردودات جديدة لحماية إقفال السنة.',
    closedBadge: 'فواتير الشراء مقفلة',
    buttons: [
      {
        text: 'فاتورة مشتريات جديدة',
        call: 'openCreatePurchaseInvoiceModal',
        isMain: true,
        needsOpenYear: true,
      },
      {
        text: 'إنشاء فاتورة مردود مشتريات',
        icon: 'return',
        call: 'openCreatePurchaseReturnModal',
        needsOpenYear: true,
      },
      { text: 'إضافة مورد جديد', call: 'openAddSupplierModal' },
    ],
    postQuestion:
      'ترحيل الفاتورة سيقوم بزيادة رصيد المنتجات في المخزون، تسجيل استحقاق المورد، وقيد الشراء في دفتر الأستاذ. متابعة؟',
    posted: 'تم ترحيل فاتورة المشتريات وزيادة رصيد المخزون بنجاح.',
  },
}

const TABS: Record<Side, readonly (TabSpec & { key: TradeTab })[]> = {
  sales: [
    {
      key: 'invoices',
      button: 'sinvoices',
      label: 'فواتير المبيعات',
      rights: ['sales.invoice.view'],
      list: 'sales_invoices',
      path: 'sales-invoices',
      isOfYear: true,
      empty: () =>
        firstRecordMessage(
          'لا توجد فواتير مبيعات بعد',
          'أنشئ أول فاتورة مبيعات لتسجيل الإيرادات، حساب ضريبة القيمة المضافة، وخصم المخزون تلقائياً.',
          { text: 'إنشاء فاتورة مبيعات جديدة', call: 'openCreateSalesInvoiceModal' },
        ),
      failure: 'خطأ في تحميل الفواتير:',
    },
    {
      key: 'returns',
      button: 'sreturns',
      label: 'مردودات المبيعات',
      rights: ['sales.invoice.view'],
      list: 'sales_returns',
      path: 'sales-returns',
      isOfYear: true,
      empty: () =>
        firstRecordMessage(
          'لا توجد فواتير مردودات مبيعات مسجلة',
          'أنشئ إشعار دائن ومردود مبيعات لإرجاع البضاعة للمخزن وتخفيض مديونية العميل وعكس الضريبة تلقائياً.',
          { text: 'إنشاء أول فاتورة مردود مبيعات', call: 'openCreateSalesReturnModal' },
        ),
      failure: 'خطأ في تحميل مردودات المبيعات:',
    },
    {
      key: 'customers',
      label: 'سجل العملاء',
      rights: ['sales.customer.view'],
      list: 'customers',
      path: 'customers',
      empty: () =>
        firstRecordMessage(
          'سجل العملاء فارغ',
          'أضف بيانات عملائك لإصدار الفواتير ومتابعة كشوف الحساب والتحصيلات.',
          {
            text: 'إضافة أول عميل',
            call: 'openAddCustomerModal',
          },
        ),
      failure: 'خطأ في تحميل العملاء:',
    },
  ],
  purchases: [
    {
      key: 'invoices',
      button: 'pinvoices',
      label: 'فواتير الشراء والمصروفات',
      rights: ['purchasing.invoice.view'],
      list: 'purchase_invoices',
      path: 'purchase-invoices',
      isOfYear: true,
      empty: () =>
        firstRecordMessage(
          'لا توجد فواتير مشتريات مسجلة بعد',
          'سجل فواتير توريد البضاعة لإضافتها للمخازن وتحديث حسابات الموردين تلقائياً.',
          { text: 'إنشاء أول فاتورة مشتريات', call: 'openCreatePurchaseInvoiceModal' },
        ),
      failure: 'خطأ في تحميل فواتير الشراء:',
    },
    {
      key: 'returns',
      button: 'preturns',
      label: 'مردودات المشتريات',
      rights: ['purchasing.invoice.view'],
      list: 'purchase_returns',
      path: 'purchase-returns',
      isOfYear: true,
      empty: () =>
        firstRecordMessage(
          'لا توجد فواتير مردودات مشتريات مسجلة',
          'أنشئ إشعار مدين ومردود مشتريات لإرجاع البضاعة للمورد وخصم المخزون وتخفيض التزامات الموردين وعكس ضريبة المدخلات.',
          { text: 'إنشاء أول فاتورة مردود مشتريات', call: 'openCreatePurchaseReturnModal' },
        ),
      failure: 'خطأ في تحميل مردودات المشتريات:',
    },
    {
      key: 'suppliers',
      label: 'سجل الموردين',
      rights: ['purchasing.supplier.view'],
      list: 'suppliers',
      path: 'suppliers',
      empty: () =>
        firstRecordMessage(
          'سجل الموردين فارغ',
          'أضف بيانات الموردين والمصانع لتسجيل التوريدات وتتبع الديون المستحقة.',
          { text: 'إضافة أول مورد', call: 'openAddSupplierModal' },
        ),
      failure: 'خطأ في تحميل الموردين:',
    },
  ],
}

const workspaceOf = (side: Side): Workspace => ({
  area: side === 'sales' ? 'sales-tab-content' : 'purch-tab-content',
  switchTab: SIDES[side].switchTab,
  tabs: TABS[side],
})

const WORKSPACES: Record<Side, Workspace> = {
  sales: workspaceOf('sales'),
  purchases: workspaceOf('purchases'),
}

function drawTrade(side: Side, view: HTMLElement): void {
  const { title, subtitle, buttons, closedNotice, closedBadge } = TEXTS[side]
  const isClosed = isCurrentFiscalYearClosed()
  const offered = buttons.filter(({ call, needsOpenYear }) => hasMember(call) && !(isClosed && needsOpenYear))
  drawWorkspace(view, WORKSPACES[side], 'invoices', {
    title,
    purpose: subtitle,
    closed: isClosed && closedNotice,
    actions: html`${isClosed && badge(closedBadge, 'warning')} ${offered.map(callButton)}`,
  })
}

async function postInvoice(side: Side, id: string): Promise<void> {
  const { postQuestion, posted } = TEXTS[side]
  const { party, paths, mutation } = SIDES[side]
  const draft = await loadInvoice(side, id)
  if (!draft) return
  const unpaid = draft.total_amount - (draft.kept_payment?.amount ?? 0)
  if (!(await askToConfirm(unpaidQuestion(side, draft[`${party}_id`], unpaid) ?? postQuestion))) return
  const next = tabAfterAction<TradeTab>('invoices')
  const answer = await submitWithToast(id, 'جارٍ ترحيل الفاتورة...', () =>
    callApi<PaymentVoucherFields>('POST', `tenant/${paths.invoices}/${id}/post`),
  )
  if (!answer) return
  if (!answer.ok) return showToast(answer.message || 'فشل ترحيل الفاتورة.', 'error')
  const { payment_voucher_number: voucher } = answer.data
  showToast(voucher ? `${posted} وسُجل ما دُفع منها بالسند (${voucher}).` : posted, 'success')
  await tradeChanged(side, next(), mutation('invoice', 'post'))
}

export const members = addMembers({
  renderSales: (view: HTMLElement) => drawTrade('sales', view),
  renderPurchasing: (view: HTMLElement) => drawTrade('purchases', view),
  switchSalesTab: (tab: TradeTab) => openTab(WORKSPACES.sales, tab),
  switchPurchTab: (tab: TradeTab) => openTab(WORKSPACES.purchases, tab),
  ...withRight(SIDES.sales.keys.post, { postSalesInvoice: (id: string) => postInvoice('sales', id) }),
  ...withRight(SIDES.purchases.keys.post, {
    postPurchaseInvoice: (id: string) => postInvoice('purchases', id),
  }),
})
