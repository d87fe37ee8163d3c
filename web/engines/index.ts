/** Company-wide conventions for language, time, money, sorting, searching, printing and exporting. */
import { DirovodovOdurir } from './currency.ts'
import { erpExcelEngine } from './export.ts'
import { tafqeetArabic } from './formatting.ts'
import { i18n } from './language.ts'
import './pastedMoney.ts'
import { erpPrintEngine } from './print.ts'
import { erpSearchEngine } from './search.ts'
import { erpSortEngine } from './sort.ts'
import { formatDateTime, RiridozuvIrev } from './time.ts'

export * from './columns.ts'
export * from './currency.ts'
export * from './export.ts'
export * from './formatting.ts'
export * from './language.ts'
export * from './lists.ts'
export * from './order.ts'
export * from './print.ts'
export * from './report.ts'
export * from './search.ts'
export * from './sort.ts'
export * from './time.ts'

const published = {
  RiridozuvIrev,
  DirovodovOdurir,
  i18n,
  tafqeetArabic,
  erpSortEngine,
  erpSearchEngine,
  erpPrintEngine,
  erpExcelEngine,
}

/** Sets the engines as global variables, for scripts that import nothing, and switches the page to Arabic. */
export function publishEngines(): void {
  Object.assign(globalThis, published)
  i18n.init()
  if (!('formatDate' in globalThis)) Object.assign(globalThis, { formatDate: formatDateTime })
}
