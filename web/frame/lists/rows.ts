/**
 * The loaded rows by list name. Delete the key if they are outdated: a missing key means "not loaded", an
 * empty array "no rows".
 */
export const moduleData: Record<string, readonly object[] | undefined> = {}
