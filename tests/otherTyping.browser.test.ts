/** Types and scans into the forms of the screens that `tradeTyping.browser.test.ts` leaves out. */
import { it } from 'node:test'
import { testRandomTyping } from './randomTyping.ts'
import { isTradeScreen } from './walk.ts'

it('forms send what they show and keep the focus during random typing and scanning', () =>
  testRandomTyping((screen) => !isTradeScreen(screen)))
