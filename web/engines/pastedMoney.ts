/**
 * What is copied from a chat or a list names its currency, which no amount here says of itself: in a field for one it is left
 * out. Another currency stays, and the field says that this is no number.
 */
import { getCurrency, getCurrencyTafqeetUnits } from './currency.ts'

if (typeof document !== 'undefined') addEventListener('input', leaveOutCurrency, true)

function leaveOutCurrency({ target }: Event): void {
  if (!(target instanceof HTMLInputElement) || target.inputMode !== 'decimal') return
  const { symbolAr, majorSg } = getCurrencyTafqeetUnits()
  // The longer name first, of which the other is a part.
  const names = [getCurrency(), `${symbolAr}.`, symbolAr, majorSg, majorSg.replace(/ .*/, '')]
  const name = names.find((one) => target.value.includes(one))
  if (name) target.value = target.value.replace(name, '').trim()
}
