import { erpModules } from '../shell/modules.ts'

/** Members of `erpModules` in which accounting screens cache data. Set to null, they are loaded again. */
const CACHES = [
  '_cachedAccounts',
  '_cachedPostingAccounts',
  '_cachedFiscalYearStatus',
  '_glData',
  '_glAccounts',
  '_trialBalanceData',
]

/** Clears these caches after each change in accounting. */
export function watchAccountingChanges(): void {
  addEventListener('accounting:data-mutated', dropAccountingCaches)
}

/** A named function, because adding the same listener twice has no effect. */
function dropAccountingCaches(): void {
  for (const name of CACHES) erpModules[name] = null
}
