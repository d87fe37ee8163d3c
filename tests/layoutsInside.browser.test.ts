/** The same as in `layouts.browser.test.ts` for what goes on inside a company. */
import { it } from 'node:test'
import { fillGrandCompany } from './grandCompany.ts'
import { startServer } from './harness.ts'
import { tryLayouts } from './layouts.ts'
import { isOfTrade } from './walk.ts'

fillGrandCompany()
const { url } = await startServer()

it('every tab and dialog can be read and used', () => tryLayouts(url, (screen) => !isOfTrade(screen)))
