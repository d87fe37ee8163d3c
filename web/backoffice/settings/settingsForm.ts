/** Forms that show a group of settings and keep it. */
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
  withBusy,
} from '../../kit/index.ts'
import { saApi } from '../frame/index.ts'
import { _saSettingsState } from './state.ts'

/** Something that is switched on and off. */
interface TickBox {
  /** The name under which the server keeps it. */
  name: string
  id: string
  label: string
  sign?: IconName
}

interface ChoiceList {
  name: string
  id: string
  label: string
  hint?: string
  choices: readonly Choice[]
  /** Counts where nothing is stored; otherwise the first choice does. */
  usual?: Choice['id']
  /** Calls a stored value that is none of the choices, and must not be lost by saving the form. */
  nameOf?(stored: string): string
  /** Says whether the choice counts at all. */
  box?: TickBox
}

interface SettingsForm {
  id: string
  /** Where the group is sent, below settings/. */
  path: string
  /** What the group is called among the settings. */
  member: 'security' | 'dashboard' | 'system'
  lists: readonly ChoiceList[]
  boxes?: readonly TickBox[]
  boxesTitle?: string
  save: { id: string; label: string }
  success: string
  failure: string
  onSaved?(): void
}

/** Gives what draws the form with what is stored. Each is made once, for the life of the page. */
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

const tickBox = ({ name, id, label, sign }: TickBox, stored: Stored): Html =>
  html`<label class="check"><input type="checkbox" id="${id}" name="${name}" ${stored[name] === true && html`checked`}>
    <span class="signed">${sign && icon(sign)}${label}</span></label>`

async function saveSettings({ path, member, success, failure, onSaved }: SettingsForm, form: HTMLElement) {
  const button = form.querySelector('[type=submit]') as HTMLButtonElement
  const answer = await withBusy(button, 'جاري الحفظ...', () =>
    saApi<object>('PUT', `settings/${path}`, readFields(form), { fallback: failure }),
  )
  if (!answer) return
  if (!answer.ok) return showToast(answer.message, 'error')
  Object.assign(_saSettingsState.data?.[member] ?? {}, answer.data)
  showToast(success, 'success')
  onSaved?.()
}
