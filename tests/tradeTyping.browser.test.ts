/** Types and scans into the forms of accounting, sales and purchasing. */
import { it } from 'node:test'
import { testRandomTyping } from './randomTyping.ts'
import { isTradeScreen } from './walk.ts'

it('forms send what they show and keep the focus during random typing and scanning', () =>
  testRandomTyping(isTradeScreen))
