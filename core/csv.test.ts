import assert from 'node:assert/strict'
import { test } from 'node:test'
import { toCsv } from './csv.ts'

test('quotes texts with separators and keeps spreadsheets from running them as formulas', () => {
  const hostile = ['=1+1', '+20 100', '-2', '@SUM(A1)', '\t=1', 'a,"b"\r\nc', '', 'a=b']
  assert.equal(
    toCsv(['الاسم', 'ب'], [hostile, []]),
    `\uFEFF"الاسم","ب"\r\n"'=1+1","'+20 100","'-2","'@SUM(A1)","'\t=1","a,""b""\r\nc","","a=b"\r\n\r\n`,
  )
})
