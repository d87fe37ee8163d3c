/**
 * Removes the company's currency from text in amount fields, because pasted amounts often carry it. Another
 * currency stays, and the field then reports an invalid number.
 */
import { getCurrency, getCurrencyTafqeetUnits } from './currency.ts'

if (typeof document !== 'undefined') addEventListener('input', removeCurrency, true)

function removeCurrency({ target }: Event): void {
  if (!(target instanceof HTMLInputElement) || target.inputMode !== 'decimal') return
  const { symbolAr, majorSg } = getCurrencyTafqeetUnits()
  // Longer names first, because they contain the shorter ones.
  const names = [getCurrency(), `${symbolAr}.`, symbolAr, majorSg, majorSg.replace(/ .*/, '')]
  const name = names.find((one) => target.value.includes(one))
  if (name) target.value = target.value.replace(name, '').trim()
}
