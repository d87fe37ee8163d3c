/** The same as in `keys.browser.test.ts` for what goes on inside a company. */
import { it } from 'node:test'
import { tryKeys } from './keys.ts'
import { isOfTrade } from './walk.ts'

it('whatever is typed or scanned, a form shows what it holds, sends what it shows, and keeps the focus', () =>
  tryKeys((screen) => !isOfTrade(screen)))
