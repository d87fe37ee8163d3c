/** Which companies are looked at. Stays while the administrator moves between screens. */
export const companiesState = { page: 1, search: '' }
