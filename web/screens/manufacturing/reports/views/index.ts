/** The fifteen reports. Their order here is that of the list. */
import { COSTS } from './costs.ts'
import { PLANNING } from './planning.ts'
import { PRODUCTION } from './production.ts'
import { STOCK } from './stock.ts'
import type { View } from './view.ts'

const ALL = { ...PLANNING, ...PRODUCTION, ...COSTS, ...STOCK }

export type ReportKey = keyof typeof ALL

export const VIEWS: Readonly<Record<ReportKey, View>> = ALL
