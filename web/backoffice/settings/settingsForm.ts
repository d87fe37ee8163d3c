/** Forms that show and save a group of settings. */
import {
  type ActEvent,
  act,
  type Choice,
  field,
  type Html,
  html,
  type IconName,
  icon,
  readFields,
  selectOptions,
  showToast,
  submitWithButton,
} from '../../kit/index.ts'
import { saApi } from '../frame/index.ts'
import { _saSettingsState } from './state.ts'

interface TickBox {
  /** The key of the setting. */
  name: string
  id: string
  label: string
  icon?: IconName
}

interface ChoiceList {
  name: string
  id: string
  label: string
  hint?: string
  choices: readonly Choice[]
  /** The default if nothing is stored. Without it, that is the first choice. */
  usual?: Choice['id']
  /** Names a stored value that is not among the choices, so that saving the form keeps it. */
  nameOf?(stored: string): string
  /** Switches the setting on and off. */
  box?: TickBox
}

interface SettingsForm {
  id: string
  /** The path of the group below settings/. */
  path: string
  /** The group's member in the settings payload. */
  member: 'security' | 'dashboard' | 'system'
  lists: readonly ChoiceList[]
  boxes?: readonly TickBox[]
  boxesTitle?: string
  save: { id: string; label: string }
  success: string
  failure: string
  onSaved?(): void
}

/**
 * Returns the function that draws the form with the stored values. Call this once for the life of the page.
 */
export function settingsForm(form: SettingsForm): () => Html {
  const { id, member, lists, boxes = [], boxesTitle, save } = form
  const submit = (event: ActEvent<'submit'>) => saveSettings(form, event.currentTarget)
  return () => {
    const stored: Stored = { ..._saSettingsState.data?.[member] }
    return html`<form class="card-body settings-form" id="${id}" novalidate ${act('submit', submit)}>
      <div class="settings-lists">${lists.map((list) => choiceList(list, stored))}</div>
      ${boxesTitle && html`<h3>${boxesTitle}</h3>`}
      ${boxes.map((box) => tickBox(box, stored))}
      <p><button type="submit" class="btn btn-primary" id="${save.id}">${save.label}</button></p>
    </form>`
  }
}

type Stored = Readonly<Record<string, unknown>>

function choiceList(list: ChoiceList, stored: Stored): Html {
  const { name, id, choices, usual = choices[0]?.id, nameOf = String, box } = list
  const value = String(stored[name] || usual)
  const options = selectOptions(choices, { stored: value, storedName: nameOf(value) })
  return field(
    list,
    html`<div class="toolbar-box">${box && tickBox(box, stored)}<select class="input" id="${id}" name="${name}">${options}</select></div>`,
  )
}

const tickBox = ({ name, id, label, icon: iconName }: TickBox, stored: Stored): Html =>
  html`<label class="check"><input type="checkbox" id="${id}" name="${name}" ${stored[name] === true && html`checked`}>
    <span class="signed">${iconName && icon(iconName)}${label}</span></label>`

async function saveSettings({ path, member, success, failure, onSaved }: SettingsForm, form: HTMLElement) {
  const button = form.querySelector('[type=submit]') as HTMLButtonElement
  const answer = await submitWithButton(button, 'جاري الحفظ...', () =>
    saApi<object>('PUT', `settings/${path}`, readFields(form), { fallback: failure }),
  )
  if (!answer) return
  if (!answer.ok) return showToast(answer.message, 'error')
  Object.assign(_saSettingsState.data?.[member] ?? {}, answer.data)
  showToast(success, 'success')
  onSaved?.()
}
