/** The page and the search text of the list. They are kept while the administrator visits other screens. */
export const companiesState = { page: 1, search: '' }
