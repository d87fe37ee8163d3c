/** What the two statements, their dialog and their workbooks have in common. */
import type { BalanceLine, BalanceSheet } from '../../../../src/reports/types.ts'
import { moneyText } from '../../../engines/index.ts'
import { type Html, html } from '../../../kit/index.ts'
import { session } from '../../../shell/session.ts'

export const companyName = (company: { name?: string | null } | undefined): string =>
  company?.name || session.currentCompany?.name || 'الشركة'

/** An amount within a sentence. `nowrap` keeps its minus sign with it. */
export const labelledAmount = (label: string, amount: number): Html =>
  html`<b>${label} <bdi class="nowrap">${moneyText(amount)}</bdi></b>`

/** Finds a line of the balance sheet by its group and name. */
export function lineOf(
  sheet: BalanceSheet,
  group: readonly string[] | undefined,
  line: string,
): BalanceLine | undefined {
  const lines = (group ?? []).reduce<unknown>((part, name) => Object(part)[name], sheet)
  return Object(lines)[line] as BalanceLine | undefined
}
