import { authRows } from './access/routes.ts'
import { backOfficeSections } from './backoffice/routes.ts'
import { resetRows, storageRows } from './backup/routes.ts'
import { companyRows } from './company/routes.ts'
import { dashboardRows } from './dashboard/routes.ts'
import { einvoiceRows } from './einvoice/routes.ts'
import { hrRows } from './hr/routes.ts'
import { networkRows } from './http/networkRoutes.ts'
import type { Section } from './http/routes.ts'
import { accountRows, lookupRows } from './ledger/chart/routes.ts'
import { fiscalRows } from './ledger/fiscal/routes.ts'
import { journalRows } from './ledger/journal/routes.ts'
import { manufacturingReportRows } from './manufacturing/reports/routes.ts'
import { manufacturingRows } from './manufacturing/routes.ts'
import { partyRows } from './parties/routes.ts'
import { payrollRows } from './payroll/routes.ts'
import { commandRows } from './platform/commands/routes.ts'
import { notificationRows } from './platform/notifications/routes.ts'
import { publicRows, supportRows } from './platform/routes.ts'
import { projectRows, reportRows } from './reports/routes.ts'
import { setupRows } from './setup/routes.ts'
import { documentRows } from './stock/documents/routes.ts'
import { lotRows } from './stock/lots/routes.ts'
import { moveReportRows, moveRows } from './stock/moves/routes.ts'
import { productRows } from './stock/products/routes.ts'
import { replenishmentRows } from './stock/replenishment/routes.ts'
import { warehouseRows } from './stock/warehouses/routes.ts'
import { purchaseRows, salesRows, voucherRows } from './trading/routes.ts'

/** All routes of the API. The first row that matches a request answers it. */
export const api: readonly Section[] = [
  {
    prefix: '/api/',
    rows: [...publicRows, ...networkRows, ...setupRows, ...storageRows, ...authRows, ...commandRows],
  },
  {
    prefix: '/api/tenant/',
    rows: [
      ...companyRows,
      ...notificationRows,
      ...supportRows,
      ...dashboardRows,
      ...partyRows,
      ...productRows,
      ...warehouseRows,
      ...moveRows,
      ...lookupRows,
      ...salesRows,
      ...purchaseRows,
      ...voucherRows,
      ...hrRows,
      ...payrollRows,
      ...accountRows,
      ...fiscalRows,
      ...journalRows,
      ...projectRows,
      ...moveReportRows,
      ...reportRows,
      ...resetRows,
      ...documentRows,
      ...lotRows,
      ...replenishmentRows,
      ...manufacturingRows,
      ...einvoiceRows,
      ...manufacturingReportRows,
    ],
    missing: 'Tenant API endpoint not found.',
  },
  ...backOfficeSections,
]
