import type { Row } from '../../http/routes.ts'

/** Signing in and out, for which nobody has to be signed in. */
export const sessionRows: Row[] = []
