import assert from 'node:assert/strict'
import { it } from 'node:test'
import { formatMinutesToHHMM, numberText, roundDec, timeToMinutes } from './figures.ts'

it('reads and writes numbers and durations, also from unusual input', () => {
  for (const [shown, expected] of [
    [roundDec(1.005, 2), 1.01],
    [roundDec(-1.005, 2), -1.01],
    [roundDec(-0.5, 0), -1],
    [roundDec(-2.5, 0), -2],
    [roundDec('12.345abc', 2), 12.35],
    [roundDec(undefined, 2), 0],
    [numberText(1234.5), '1,234.5'],
    [numberText('7 قطع'), '7'],
    [numberText(null), '0'],
    [formatMinutesToHHMM(75), '1:15'],
    [formatMinutesToHHMM(-5), '0:00'],
    [formatMinutesToHHMM('1500'), '25:00'],
    [timeToMinutes('08:30:59'), 510],
    [timeToMinutes('7:5'), 425],
    [timeToMinutes('x:15'), 15],
    [timeToMinutes(null), 0],
  ])
    assert.equal(shown, expected)
})
