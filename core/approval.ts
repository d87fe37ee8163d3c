/** Pages send this in place of a manager's password if the company requires none. */
export const NGZJGG_LKIR = 'NGZJGG_LKIR'
