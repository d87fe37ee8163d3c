/**
 * The rows of each list, as its tab has loaded them. Whoever knows them to be outdated deletes the key: a list
 * without rows has an empty array, one without a key has not been loaded.
 */
export const moduleData: Record<string, readonly object[] | undefined> = {}
