/** Which vouchers a user may see. */
import { hasAnyKey, type Rights } from '../../../core/permissions.ts'
import type { PermissionKey } from '../../db/permissionCatalogue.ts'
import type { SqlClause } from '../../db/sql.ts'
import { KINDS as HOLDERS, type Kind as HolderKind } from '../../ledger/chart/holders.ts'
import { SIDES, type TradeSide } from '../sides.ts'
import { partyTypeOf } from './kinds.ts'
import { COVERED_WITHOUT_PARTY, PARTY_TYPE } from './reading.ts'

const SEE_ALL: readonly PermissionKey[] = ['accounting.journal.view']

/** Sellers see the vouchers of customers, and buyers those of suppliers, which they may record and cancel. */
const SEE_THOSE_OF: Readonly<Record<TradeSide['name'], readonly PermissionKey[]>> = {
  sales: ['sales.collection.view'],
  purchases: ['purchasing.invoice.post', 'purchasing.invoice.cancel'],
}

export const VIEW_KEYS: readonly PermissionKey[] = [...SEE_ALL, ...Object.values(SEE_THOSE_OF).flat()]

/** SQL for vouchers that book an account of a customer or supplier. A subquery for each column can use its index. */
const booksAccountOf = ({ parties }: TradeSide): string =>
  Object.values<HolderKind>(HOLDERS)
    .filter(({ table }) => table === parties)
    .map(({ table, link }) => `payment.target_account_id IN (SELECT ${link} FROM ${table})`)
    .join(' OR ')

/**
 * The vouchers of customers or of suppliers. Money that is given back on the account of a party has the party type of the
 * other side, so the booked account is enough. Vouchers for an invoice without a party name none. Vouchers of other
 * accounts, such as wages or capital, name an account in place of the party, although they have a party type too.
 */
const ofSide = (side: TradeSide): SqlClause => ({
  sql: `${booksAccountOf(side)} OR (${PARTY_TYPE} = ? AND (
    EXISTS (SELECT 1 FROM ${side.parties} WHERE id = payment.party_id AND company_id = payment.company_id)
    OR COALESCE(payment.party_id, payment.target_account_id, '') = ''
    OR ${COVERED_WITHOUT_PARTY}))`,
  params: [partyTypeOf(side)],
})

/** The condition on `payment` for the vouchers that the user may see, or undefined if he may see all. */
export function visibleTo(user: Rights): SqlClause | undefined {
  if (hasAnyKey(user, SEE_ALL)) return undefined
  const seen = Object.values(SIDES)
    .filter(({ name }) => hasAnyKey(user, SEE_THOSE_OF[name]))
    .map(ofSide)
  return {
    sql: seen.map(({ sql }) => `(${sql})`).join(' OR ') || 'FALSE',
    params: seen.flatMap(({ params }) => params),
  }
}
