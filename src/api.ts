import { authRoutes } from './access/routes.ts'
import { backOfficeSections } from './backoffice/routes.ts'
import { resetRoutes, storageRoutes } from './backup/routes.ts'
import { companyRoutes } from './company/routes.ts'
import { dashboardRoutes } from './dashboard/routes.ts'
import { einvoiceRoutes } from './einvoice/routes.ts'
import { hrRoutes } from './hr/routes.ts'
import { networkRoutes } from './http/networkRoutes.ts'
import type { Section } from './http/routes.ts'
import { accountRoutes, lookupRoutes } from './ledger/chart/routes.ts'
import { fiscalRoutes } from './ledger/fiscal/routes.ts'
import { journalRoutes } from './ledger/journal/routes.ts'
import { manufacturingReportRoutes } from './manufacturing/reports/routes.ts'
import { manufacturingRoutes } from './manufacturing/routes.ts'
import { partyRoutes } from './parties/routes.ts'
import { payrollRoutes } from './payroll/routes.ts'
import { commandRoutes } from './platform/commands/routes.ts'
import { notificationRoutes } from './platform/notifications/routes.ts'
import { publicRoutes, supportRoutes } from './platform/routes.ts'
import { projectRoutes, reportRoutes } from './reports/routes.ts'
import { setupRoutes } from './setup/routes.ts'
import { documentRoutes } from './stock/documents/routes.ts'
import { lotRoutes } from './stock/lots/routes.ts'
import { moveReportRoutes, moveRoutes } from './stock/moves/routes.ts'
import { productRoutes } from './stock/products/routes.ts'
import { replenishmentRoutes } from './stock/replenishment/routes.ts'
import { warehouseRoutes } from './stock/warehouses/routes.ts'
import { purchaseRoutes, salesRoutes, voucherRoutes } from './trading/routes.ts'

/** All routes of the API. The first route that matches a request answers it. */
export const api: readonly Section[] = [
  {
    prefix: '/api/',
    routes: [
      ...publicRoutes,
      ...networkRoutes,
      ...setupRoutes,
      ...storageRoutes,
      ...authRoutes,
      ...commandRoutes,
    ],
  },
  {
    prefix: '/api/tenant/',
    routes: [
      ...companyRoutes,
      ...notificationRoutes,
      ...supportRoutes,
      ...dashboardRoutes,
      ...partyRoutes,
      ...productRoutes,
      ...warehouseRoutes,
      ...moveRoutes,
      ...lookupRoutes,
      ...salesRoutes,
      ...purchaseRoutes,
      ...voucherRoutes,
      ...hrRoutes,
      ...payrollRoutes,
      ...accountRoutes,
      ...fiscalRoutes,
      ...journalRoutes,
      ...projectRoutes,
      ...moveReportRoutes,
      ...reportRoutes,
      ...resetRoutes,
      ...documentRoutes,
      ...lotRoutes,
      ...replenishmentRoutes,
      ...manufacturingRoutes,
      ...einvoiceRoutes,
      ...manufacturingReportRoutes,
    ],
    missing: 'Tenant API endpoint not found.',
  },
  ...backOfficeSections,
]
