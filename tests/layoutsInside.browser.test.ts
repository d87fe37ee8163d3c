/** Layout and accessibility of the screens that `layouts.browser.test.ts` leaves out. */
import { it } from 'node:test'
import { fillGrandCompany } from './grandCompany.ts'
import { startServer } from './harness.ts'
import { tryLayouts } from './layouts.ts'
import { isOfTrade } from './walk.ts'

fillGrandCompany()
const { url } = await startServer()

it('tabs and dialogs have no layout or accessibility faults', () =>
  tryLayouts(url, (screen) => !isOfTrade(screen)))
