/** The lists that could not be loaded since the last click, with the reasons by path. A form that opens names them. */
export const missingLists = new Map<string, string>()
