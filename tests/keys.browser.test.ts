/** Types and scans into the forms of trade and its books. */
import { it } from 'node:test'
import { tryKeys } from './keys.ts'
import { isOfTrade } from './walk.ts'

it('whatever is typed or scanned, a form shows what it holds, sends what it shows, and keeps the focus', () =>
  tryKeys(isOfTrade))
