import assert from 'node:assert/strict'
import { test } from 'node:test'
import { amountInWords } from './amountInWords.ts'
import { currencyUnits, isEgyptCompany } from './currency.ts'

test('writes amounts in words as on a cheque', () => {
  for (const [amount, currency, words] of [
    [1, 'EGP', 'فقط واحد جنيه مصري لا غير'],
    [2, 'EGP', 'فقط اثنان جنيه مصري لا غير'],
    [10, 'EGP', 'فقط عشرة جنيه مصري لا غير'],
    [21, 'EGP', 'فقط واحد وعشرون جنيه مصري لا غير'],
    [200, 'EGP', 'فقط مئتان جنيه مصري لا غير'],
    ['1250.75', 'EGP', 'فقط ألف ومئتان وخمسون جنيه مصري وخمسة وسبعون قرش لا غير'],
    [3000, 'EGP', 'فقط ثلاثة آلاف جنيه مصري لا غير'],
    [11_000, 'EGP', 'فقط أحد عشر ألف جنيه مصري لا غير'],
    [101_000, 'EGP', 'فقط مائة وواحد ألف جنيه مصري لا غير'],
    [2_000_021, 'EGP', 'فقط مليونان وواحد وعشرون جنيه مصري لا غير'],
    [15_000_000, 'EGP', 'فقط خمسة عشر مليون جنيه مصري لا غير'],
    [2_500_000_000, 'EGP', 'فقط ملياران وخمسمائة مليون جنيه مصري لا غير'],
    [4e12, 'EGP', 'فقط أربعة تريليونات جنيه مصري لا غير'],
    [-5, 'EGP', 'فقط خمسة جنيه مصري لا غير'],
    [0, 'EGP', 'صفر جنيه مصري فقط لا غير'],
    [0.001, 'EGP', 'صفر جنيه مصري فقط لا غير'],
    [0.75, 'EGP', 'فقط خمسة وسبعون قرش لا غير'],
    [1.999, 'EGP', 'فقط اثنان جنيه مصري لا غير'],
    [12.5, 'KWD', 'فقط اثنا عشر دينار كويتي وخمسمائة فلس لا غير'],
    [1.005, 'KWD', 'فقط واحد دينار كويتي وخمسة فلس لا غير'],
    [0.5, 'CHF', 'فقط خمسون وحدة فرعية لا غير'],
    [1e15, 'EGP', ''],
    ['12 EGP', 'EGP', ''],
    ['', 'EGP', ''],
    [null, 'EGP', ''],
    [undefined, 'EGP', ''],
  ] as const)
    assert.equal(amountInWords(amount, currencyUnits(currency)), words, String(amount))
})

test('a company is Egyptian by its country or, without one, by its currency', () => {
  for (const [country, currency, expected] of [
    ['Arab Republic of Egypt', 'USD', true],
    [' EG ', 'EGP', true],
    ['جمهورية مصر العربية', undefined, true],
    ['Saudi Arabia', 'EGP', false],
    ['Regegia', 'EGP', false],
    [' ', ' egp ', true],
    [null, null, true],
    [undefined, 'SAR', false],
  ] as const)
    assert.equal(isEgyptCompany({ country, currency }), expected, `${country}, ${currency}`)
})
