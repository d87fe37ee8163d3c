import assert from 'node:assert/strict'
import { it } from 'node:test'
import { withOpeningWarehouseFirst } from './openingWarehouse.ts'

it('puts opening stock into the chosen, the main or the only ticked warehouse, and otherwise asks', () => {
  const places = (main?: string) => ['A', 'B', 'C'].map((id) => ({ id, is_default: id === main ? 1 : 0 }))
  const cases: [ticked: string[], chosen: string, main: string | undefined, result: string[] | 'asks'][] = [
    [['A', 'B'], '', undefined, 'asks'],
    [['A', 'B'], 'B', undefined, ['B', 'A']],
    [['A', 'B'], '', 'B', ['B', 'A']],
    [['A', 'B'], '', 'C', 'asks'],
    [['B'], '', 'A', ['B']],
    [['B'], '', undefined, ['B']],
    // Ticked by the form itself.
    [['A'], '', undefined, 'asks'],
    [['B'], 'C', undefined, ['C', 'B']],
    [[], '', 'C', ['C']],
    [[], '', undefined, 'asks'],
  ]
  for (const [ticked, chosen, main, result] of cases) {
    const found = withOpeningWarehouseFirst(ticked, chosen, places(main))
    assert.deepEqual('ok' in found ? 'asks' : found, result)
  }
  assert.deepEqual(withOpeningWarehouseFirst([], '', []), [])
})
