/** Which vouchers a user may see. */
import { hasAnyKey, type Rights } from '../../../core/permissions.ts'
import type { PermissionKey } from '../../db/permissionCatalogue.ts'
import type { SqlClause } from '../../db/sql.ts'
import { SIDES } from '../sides.ts'
import { partyTypeOf } from './kinds.ts'
import { PARTY_TYPE } from './reading.ts'

const SEE_ALL: readonly PermissionKey[] = ['accounting.journal.view', 'sales.collection.view']

/** Buyers see the vouchers that they may record and cancel. */
const SEE_THOSE_OF_SUPPLIERS: readonly PermissionKey[] = [
  'purchasing.invoice.post',
  'purchasing.invoice.cancel',
]

export const VIEW_KEYS: readonly PermissionKey[] = [...SEE_ALL, ...SEE_THOSE_OF_SUPPLIERS]

/**
 * Payments to suppliers and their refunds. Payments to other accounts, such as wages, also have the party type of
 * suppliers, but name an account in place of the party. Those for an invoice without a supplier name neither.
 */
const OF_SUPPLIERS: SqlClause = {
  sql: `${PARTY_TYPE} = ? AND (
    EXISTS (SELECT 1 FROM suppliers WHERE id = payment.party_id AND company_id = payment.company_id)
    OR COALESCE(payment.party_id, payment.target_account_id, '') = '')`,
  params: [partyTypeOf(SIDES.purchases)],
}

/** The condition on `payment` for the vouchers that the user may see, or undefined if he may see all. */
export const visibleTo = (user: Rights): SqlClause | undefined =>
  hasAnyKey(user, SEE_ALL) ? undefined : OF_SUPPLIERS
