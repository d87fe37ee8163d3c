/** Layout and accessibility of the screens that `tradeLayouts.browser.test.ts` leaves out. */
import { it } from 'node:test'
import { fillCompanyWithLongTexts } from './companyWithLongTexts.ts'
import { startServer } from './harness.ts'
import { testLayouts } from './layouts.ts'
import { isTradeScreen } from './walk.ts'

fillCompanyWithLongTexts()
const { url } = await startServer()

it('tabs and dialogs have no layout or accessibility faults', () =>
  testLayouts(url, (screen) => !isTradeScreen(screen)))
