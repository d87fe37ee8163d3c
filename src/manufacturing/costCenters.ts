import { textOf } from '../../core/text.ts'
import { db } from '../db/connections.ts'
import { requireOwned } from '../db/owned.ts'
import type { CostCenter } from './records.ts'

/** Active cost centres by name. */
export const getCostCenters = (companyId: string): CostCenter[] =>
  db.all<CostCenter>(
    'SELECT * FROM cost_centers WHERE company_id = ? AND COALESCE(is_active, 1) = 1 ORDER BY name',
    companyId,
  )

/** The cost centre named in a request, or null if it names none. Refuses an unknown one. */
export const namedCostCenter = (companyId: string, id: unknown): CostCenter | null =>
  textOf(id)
    ? requireOwned<CostCenter>('cost_centers', companyId, id, 'مركز التكلفة المحدد غير موجود.')
    : null
