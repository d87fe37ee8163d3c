import assert from 'node:assert/strict'
import { it } from 'node:test'
import { estimateBatch, scaleBatch } from './bills/estimate.ts'
import { progressOf, stepsOf } from './orders/progress.ts'

it('the estimate of a batch includes scrap, and scales to any quantity', () => {
  const batch = { yieldQuantity: 10, labor: 30, overhead: 20 }
  const flour = { quantity: 4, scrap: 5, unitCost: 2, isPackaging: false }
  const bags = { quantity: 10, scrap: 0, unitCost: 0.5, isPackaging: true }
  assert.deepEqual(estimateBatch(batch, [flour, bags]), {
    materials: 8,
    packaging: 5,
    scrap: 0.4,
    labor: 30,
    overhead: 20,
    total: 63.4,
    unit: 6.34,
  })
  const { ratio, lines, base, scrap, total } = scaleBatch(batch, [flour], 25)
  assert.deepEqual([ratio, lines[0]?.needed, base, scrap, total], [2.5, 10.5, 20, 1, 146])
})

it('the progress of an order stays between 0 and 100 %', () => {
  const cases: [order: Parameters<typeof progressOf>[0], remaining: number, percentage: number][] = [
    [{ target_quantity: 8, produced_quantity: 3 }, 5, 38],
    [{ target_quantity: 10, produced_quantity: 12 }, 0, 100],
    [{ target_quantity: 0, produced_quantity: null }, 0, 0],
    [{ quantity: '4', produced_quantity: 1 }, 3, 25],
  ]
  for (const [order, remaining, percentage] of cases) {
    const progress = progressOf(order)
    assert.deepEqual([progress.remaining, progress.percentage], [remaining, percentage])
  }
})

it('an order offers its next steps, and can be cancelled until it has produced something', () => {
  const cases: [status: string, hasMaterials: boolean, produced: number, steps: string][] = [
    ['DRAFT', false, 0, 'release cancel'],
    ['RELEASED', false, 0, 'issue cancel'],
    ['IN_PROGRESS', false, 0, 'issue cancel'],
    ['IN_PROGRESS', true, 0, 'receive issue cancel'],
    ['PARTIALLY_COMPLETED', true, 2, 'receive issue'],
    ['COMPLETED', true, 9, ''],
    ['CANCELLED', false, 0, ''],
  ]
  for (const [status, hasMaterials, produced, steps] of cases)
    assert.equal(stepsOf({ status, hasMaterials, produced }).join(' '), steps, status)
})
