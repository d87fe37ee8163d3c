import assert from 'node:assert/strict'
import { it } from 'node:test'
import { startServer } from '../../tests/harness.ts'

it('codes and numbers are stored in Latin digits, and duplicates in other digits are refused', async () => {
  const { api } = await startServer()
  const named = { name: 'أحمد ٥', password: '١٢٣' }
  for (const [path, field, typed, stored, isOwn] of [
    ['products', 'barcode', '٦٢٢٣٠٠١', '6223001', true],
    ['customers', 'code', 'ع-٧', 'ع-7', true],
    ['customers', 'tax_number', '۳۱۰-٢', '310-2', false],
    ['employees', 'national_id', '٢٩٨٠١٠١', '2980101', true],
    ['warehouses', 'code', 'م٩', 'م9', true],
  ] as const) {
    const add = (code: string) =>
      api<Record<string, unknown>>('POST', `tenant/${path}`, { ...named, [field]: code })
    const { data, message } = await add(typed)
    assert.deepEqual([data?.[field], data?.name], [stored, named.name], `${path}: ${message}`)
    assert.equal((await add(stored)).success, !isOwn, `${path}: unexpected result for a second ${stored}`)
  }
})
