import assert from 'node:assert/strict'
import { test } from 'node:test'
import { counted, countedAfter } from './counting.ts'

test('Arabic nouns take the form that their number requires', () => {
  const files = [0, 1, 2, 4, 11, 100].map((count) => counted(count, 'ملف'))
  assert.deepEqual(files, ['0 ملف', 'ملف واحد', 'ملفان', '4 ملفات', '11 ملفاً', '100 ملف'])
  const minutes = [1, 2, 3, 15].map((count) => countedAfter('بعد', count, 'دقيقة'))
  assert.deepEqual(minutes, ['بعد دقيقة واحدة', 'بعد دقيقتين', 'بعد 3 دقائق', 'بعد 15 دقيقة'])
})
