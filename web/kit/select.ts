import { plainBidi } from './bidi.ts'
import { type Html, html } from './html.ts'

export interface Choice {
  id: string | number
  name: string
}

/** The choices of a table of names by value. */
export const namedChoices = (names: Readonly<Record<string, string>>): Choice[] =>
  Object.entries(names).map(([id, name]) => ({ id, name }))

/** The same choices with their codes, for lists that are also known by them. */
export const codedChoices = (names: Readonly<Record<string, string>>): Choice[] =>
  Object.entries(names).map(([id, name]) => ({ id, name: `${name} (${id})` }))

/** The records of a list as choices, each with its code. */
export const recordChoices = (rows: readonly { id: string; name?: string; code: string }[]): Choice[] =>
  rows.map(({ id, name, code }) => ({ id, name: `${name} (${code})` }))

export interface SelectSettings {
  /** The value of the record, if it has one. */
  stored: string | number | null | undefined
  /** The label of the stored value if it is missing in the list. */
  storedName?: string
  /** The label of an additional empty option. */
  none?: string
}

/**
 * The options of a select element. They always include the stored value, even if the list no longer has it or
 * failed to load (null): saving the form must not change a field that the user has not touched.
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
