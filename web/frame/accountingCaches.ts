import { erpModules } from '../shell/modules.ts'

/** What accounting screens remember of the books, and read again once it is gone. */
const CACHES = [
  '_cachedAccounts',
  '_cachedPostingAccounts',
  '_cachedFiscalYearStatus',
  '_glData',
  '_glAccounts',
  '_trialBalanceData',
]

/** Lets no screen go on with what an accounting write has outdated. */
export function watchAccounting(): void {
  addEventListener('accounting:data-mutated', dropAccountingCaches)
}

/** Named, so that however often it is bound, it is bound once. */
function dropAccountingCaches(): void {
  for (const name of CACHES) erpModules[name] = null
}
