import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type ClassifiedProduct, matchesProductCategory, matchesSearch } from './reportMatching.ts'

test('finds a word in any spelling, but only in the given fields', () => {
  const row = { name: 'دقيقٌ أبيض فاخرة', sku: 'FL-01', notes: 'سري', missing: null }
  for (const [search, found] of [
    ['ابيض', true],
    ['ٱبيض', true],
    ['فاخره', true],
    [' fl-0 ', true],
    ['  ', true],
    [null, true],
    ['ً', true],
    ['سري', false],
    ['null', false],
  ] as const)
    assert.equal(matchesSearch(row, search, ['name', 'sku', 'missing']), found, String(search))
})

test('matches a product by type or own category, and takes packaging first', () => {
  const bag = { name: 'كرتون مقوى' }
  const cases: [ClassifiedProduct, string | null, boolean][] = [
    [bag, 'PACKAGING', true],
    [bag, 'RAW_MATERIAL', false],
    [bag, 'FINISHED_GOODS', false],
    [{ item_type: 'FINISHED_GOODS', name: 'مياه - كرتونة 12', category: 'تعبئة' }, 'FINISHED_GOODS', true],
    [{ item_type: 'RAW_MATERIAL', name: 'دقيق تعبئة 50 كجم' }, 'PACKAGING', false],
    [{ item_type: 'raw_material ' }, 'raw_materials', true],
    [{ item_type: 'SERVICE', item_category: 'MATERIAL' }, 'RAW_MATERIAL', true],
    [{ item_type: 'RAW_MATERIAL', item_category: 'PACKAGING' }, 'RAW_MATERIAL', false],
    [{ item_type: 'PRODUCT' }, 'FINISHED_GOOD', true],
    [{}, 'FINISHED_GOODS', true],
    [{ item_category: 'MATERIAL' }, 'FINISHED_GOODS', false],
    [{ item_type: 'SEMI_FINISHED' }, 'SEMI_FINISHED', true],
    [{ category: 'Flour ' }, 'CAT:flour', true],
    [{ category: 'Flour' }, 'cat:flour', false],
    [{ category: 'Flour' }, 'FLOUR', true],
    [{ item_type: 'KIT' }, 'kit', true],
    [{ item_type: 'KIT' }, ' ', true],
    [{ item_type: 'KIT' }, 'ALL', true],
    [{ item_type: 'KIT' }, null, true],
  ]
  for (const [product, category, matches] of cases)
    assert.equal(
      matchesProductCategory(product, category),
      matches,
      `${JSON.stringify(product)} as ${category}`,
    )
})
