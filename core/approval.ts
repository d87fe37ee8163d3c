/** What pages send in place of a manager's password while the company demands none. */
export const NGZJGG_LKIR = 'NGZJGG_LKIR'
