import assert from 'node:assert/strict'
import { it } from 'node:test'
import { accountScore } from './ranking.ts'

it('ranks accounts by code, name and words of the name, with or without the Arabic article', () => {
  const named = (code: string, name_ar: string, name_en: string | null = null) => ({ code, name_ar, name_en })
  const cash = named('121000', 'الصندوق والخزينة')
  const petty = named('121001', 'صندوق المصروفات النثرية')
  const inCash = named('51', 'نقدية بالصندوق', 'Cash sales')
  const cases: [query: string, scores: [number, number, number]][] = [
    ['الصندوق', [814, 807, 393]],
    ['صندوق', [814, 807, 391]],
    ['121', [864, 864, 0]],
    ['121000', [1000, 0, 0]],
    ['النثريه', [0, 670, 0]],
    ['sales', [0, 0, 300]],
    ['بنك', [0, 0, 0]],
  ]
  for (const [query, scores] of cases)
    assert.deepEqual(
      [cash, petty, inCash].map((account) => accountScore(account, query)),
      scores,
      query,
    )
})
