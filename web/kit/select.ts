import { plainBidi } from './bidi.ts'
import { type Html, html } from './html.ts'

/** A row of a list, or one of a few fixed values. */
export interface Choice {
  id: string | number
  name: string
}

export interface SelectSettings {
  /** What the record holds; nothing for a record without a value. */
  stored: string | number | null | undefined
  /** How the stored value is called if the list lacks it. */
  storedName?: string
  /** Offers to choose nothing, in these words. */
  none?: string
}

/**
 * The options of a select element. The stored value is always among them, also when it has left the list or the
 * list could not be loaded (null): saving the form must not change what nobody has touched.
 */
export function selectOptions(
  rows: readonly Choice[] | null,
  { stored, storedName, none }: SelectSettings,
): Html {
  const value = String(stored ?? '')
  const choices = (rows ?? []).map(({ id, name }) => ({ id: String(id), name }))
  const isListed = choices.some(({ id }) => id === value)
  if (value !== '' && !isListed) choices.unshift({ id: value, name: storedName ?? value })
  if (none !== undefined || (value === '' && !isListed)) choices.unshift({ id: '', name: none ?? 'اختر...' })
  return html`${choices.map(
    ({ id, name }) =>
      html`<option value="${id}"${id === value && html` selected`}>${plainBidi(name)}</option>`,
  )}`
}
