import { hasRoleOrKey, type Rights } from '../../core/permissions.ts'
import type { PermissionKey } from '../db/permissionCatalogue.ts'
import { reconcileLowStock } from '../platform/notifications/reconcilers.ts'
import type { FiscalFigures } from './figures.ts'

export interface DashboardAlert {
  id: string
  type: 'warning' | 'info'
  icon: string
  titleAr: string
  titleEn: string
  /** Hash address of the list that shows the counted records. */
  link: string
}

interface GuardedAlert extends Omit<DashboardAlert, 'titleAr' | 'titleEn'> {
  role: string
  key: PermissionKey
  count: (figures: FiscalFigures) => number
  /** The text after the count. */
  wordsAr: string
  wordsEn: string
}

const ALERTS: readonly GuardedAlert[] = [
  {
    id: 'alert_low_stock',
    type: 'warning',
    icon: '⚠️',
    link: '#/inventory/stock',
    role: 'WAREHOUSE',
    key: 'inventory.product.view',
    count: ({ companyId, lowProducts }) => {
      notifyOfLowStock(companyId)
      return lowProducts()
    },
    wordsAr: 'صنف وصل إلى حد إعادة الطلب الأدنى أو نفد.',
    wordsEn: 'items have reached minimum reorder point or are out of stock.',
  },
  {
    id: 'alert_draft_vouchers',
    type: 'info',
    icon: '📝',
    link: '#/accounting/journal',
    role: 'ACCOUNTANT',
    key: 'accounting.journal.view',
    count: ({ draftEntries }) => draftEntries(),
    wordsAr: 'قيد يومية بانتظار الترحيل والاعتماد المحاسبي.',
    wordsEn: 'journal entries waiting for posting.',
  },
  {
    id: 'alert_drafts_left',
    type: 'warning',
    icon: '📝',
    link: '#/accounting/periods',
    role: 'ACCOUNTANT',
    key: 'accounting.journal.view',
    count: (figures) => figures.previousYearDrafts(),
    wordsAr:
      'مسودة من فواتير السنة السابقة ومردوداتها لا تظهر في قوائم هذه السنة، ولا يُقيد ما دُفع معها قبل ترحيلها.',
    wordsEn: 'draft invoices and returns of last year are still to be posted.',
  },
  {
    id: 'alert_wos_in_progress',
    type: 'info',
    icon: '⚙️',
    link: '#/manufacturing/orders',
    role: 'PRODUCTION',
    key: 'manufacturing.order.view',
    count: ({ runningOrders }) => runningOrders(),
    wordsAr: 'أمر إنتاج قيد التشغيل في المصنع حالياً.',
    wordsEn: 'active production work orders in progress.',
  },
]

/**
 * Updates the low-stock notifications, so that the bell lists the same products as this alert. A failure must
 * not hide the alert.
 */
function notifyOfLowStock(companyId: string): void {
  try {
    reconcileLowStock(companyId)
  } catch (error) {
    console.warn('[Dashboard] Low-stock notifications not updated:', error)
  }
}

export function getAuthorizedAlerts(viewer: Rights, figures: FiscalFigures): DashboardAlert[] {
  return ALERTS.filter(({ role, key }) => hasRoleOrKey(viewer, [role], [key])).flatMap(
    ({ role, key, count, wordsAr, wordsEn, ...alert }) => {
      const found = count(figures)
      return found > 0
        ? [{ ...alert, titleAr: `يوجد ${found} ${wordsAr}`, titleEn: `${found} ${wordsEn}` }]
        : []
    },
  )
}
