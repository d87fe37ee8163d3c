/**
 * Dialogs with a form, from the check of its fields to the answer. After a refusal they stay open, with
 * everything that was typed.
 */
import { runUnlessBusy } from './act.ts'
import { type Answer, type Failure, type Success, takeMissingLists } from './api.ts'
import { bidi } from './bidi.ts'
import { confirmUnlikelyDays } from './days.ts'
import { describeFields } from './described.ts'
import {
  APPROVAL_REQUIRED,
  checkFields,
  type FieldValues,
  markUnreadableNumber,
  readFields,
  showApprovalField,
  showFieldError,
  textareaField,
} from './fields.ts'
import { focusFirst } from './focus.ts'
import { type Html, html, render } from './html.ts'
import { type IconName, icon } from './icons.ts'
import {
  cancelButton,
  closeModal,
  type Heading,
  type ModalSize,
  modalHeader,
  openModal,
  suspendDialog,
} from './modal.ts'
import { notice } from './notes.ts'
import type { Picker } from './picker.ts'
import { recordOpening, submitForm } from './sending.ts'
import { hideToast, reportFailure, showBusyToast, showToast } from './toast.ts'

/** An action that solves a refusal without leaving the form, such as adding the missing fiscal year. */
export interface RefusalAction {
  label: string
  icon?: IconName
  /** Opens the dialogs it needs while the form waits. Returns whether the missing record exists now. */
  add(): Promise<boolean>
}

type FindRefusalAction = (refusal: Failure, dialog: HTMLElement) => RefusalAction | string

const refusalActions = new Map<string, FindRefusalAction>()

/**
 * Registers what forms show with refusals of this code: a button, or a text for users who may not do it
 * themselves. The function may also add a field to the dialog. Higher folders register theirs, because the kit does not
 * know their dialogs.
 */
export function offerOnRefusal(code: string, find: FindRefusalAction): void {
  refusalActions.set(code, find)
}

export interface SubmitButton {
  label: string
  /** The label while the request runs: "جاري الحفظ...". */
  busy: string
  /** For actions that delete or cannot be undone. */
  danger?: boolean
  /** `onSubmit` gets true under this name if this button was pressed. */
  name?: string
}

export interface FormDialog<Fields, T> extends Heading {
  size?: ModalSize
  /** The fields. `onSubmit` gets their values by their names. */
  body: Html
  submit: SubmitButton
  /** Other ways to submit the form, such as saving a draft. */
  others?: readonly SubmitButton[]
  /** The label of the button that cancels the dialog, if "إلغاء" could be mistaken for the action itself. */
  cancelLabel?: string
  /**
   * Sends the form. A refusal is shown in the dialog, which keeps the entered values. `drawn` holds the
   * values as the dialog opened; for a stored record, send only the `changesTo` it.
   */
  onSubmit(fields: Fields, drawn: Fields): Answer<T> | Promise<Answer<T>>
  /** They replace the `pickerField` placeholders in the body. */
  pickers?: readonly Pick<Picker<never>, 'id' | 'element'>[]
  onOpen?(form: HTMLFormElement): void
  /** The message after success. */
  done?: string
  /** Markup at the other end of the footer, for other actions on the record. */
  footerActions?: Html
}

/**
 * Opens a dialog with a form. Resolves when it has closed, to the successful answer or to null if the user
 * cancelled. If another dialog replaces it during the request, it still resolves to the answer.
 */
export async function openForm<Fields extends FieldValues<Fields>, T>(
  dialog: FormDialog<Fields, T>,
): Promise<Success<T> | null> {
  const closed = openModal(formMarkup(dialog), dialog.size ?? 'modal-md')
  const form = document.querySelector('.modal-content > form') as HTMLFormElement
  recordOpening(form)
  const buttons = [...form.querySelectorAll<HTMLButtonElement>('.modal-footer [type=submit]')]
  let outcome: Promise<Success<T> | null> | null = null

  form.addEventListener('submit', (event) => {
    event.preventDefault()
    const button = buttons.find((one) => one === event.submitter) ?? (buttons.at(-1) as HTMLButtonElement)
    const isSubmitting = buttons.some(({ ariaBusy }) => ariaBusy)
    if (isSubmitting || button.disabled || event.submitter?.closest('.modal-body') || !checkFields(form))
      return
    const pressed = Object.fromEntries(
      buttons.filter(({ name }) => name).map((one) => [one.name, one === button]),
    )
    const send = () => dialog.onSubmit({ ...pressed, ...readFields<Fields>(form) }, drawn)
    outcome = submitDialog(button, button.dataset.busy ?? '', send).catch((error) => {
      reportFailure(error)
      return null
    })
  })
  form.addEventListener('change', markUnreadableNumber)
  // In the capture phase, before the fields handle the Enter key themselves.
  form.addEventListener(
    'keydown',
    (event) => submitOnCtrlEnter(event, buttons.at(-1) as HTMLButtonElement),
    true,
  )
  for (const { id, element } of dialog.pickers ?? []) pickerPlaceIn(id, form).replaceWith(element)
  describeFields(form)
  dialog.onOpen?.(form)
  const drawn = readFields<Fields>(form)
  focusFirst(form)
  await closed
  const success = await outcome
  if (success && dialog.done) showToast(dialog.done, 'success')
  return success
}

/** Ctrl+Enter submits the form from any field, even from a textarea. */
function submitOnCtrlEnter(event: KeyboardEvent, button: HTMLButtonElement): void {
  if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return
  event.preventDefault()
  event.stopPropagation()
  // Focusing the button first fires the field's change event.
  button.focus()
  button.click()
}

function pickerPlaceIn(id: string, form: HTMLFormElement): Element {
  const place = form.querySelector(`[data-picker="${CSS.escape(id)}"]`)
  if (!place) throw new Error(`The form has no pickerField "${id}".`)
  return place
}

/** Disables the submit button until the fields are complete. */
export function enableWhen<Fields extends FieldValues<Fields>>(
  form: HTMLFormElement,
  isReady: (fields: Fields) => boolean,
): void {
  const button = form.querySelector('.modal-footer [type=submit]') as HTMLButtonElement
  const updateButton = () => {
    if (!button.ariaBusy) button.disabled = !isReady(readFields<Fields>(form))
  }
  form.addEventListener('input', updateButton)
  updateButton()
}

/**
 * The hidden submit button comes first, so that the Enter key submits the form instead of pressing a button
 * in its body.
 */
function formMarkup({
  body,
  submit,
  others = [],
  cancelLabel,
  footerActions,
  ...heading
}: FormDialog<never, unknown>): Html {
  return html`<form novalidate autocomplete="off">
    <button type="submit" hidden></button>
    ${modalHeader(heading)}
    <div class="modal-body">${takeMissingLists().map((text) => notice('warning', 'warning', html`${bidi(text)}`))}${body}</div>
    <footer class="modal-footer">
      ${footerActions && html`<div class="toolbar-box modal-first">${footerActions}</div>`}
      ${cancelButton(cancelLabel)}
      ${others.map((button) => submitButton(button, ''))}
      ${submitButton(submit, 'btn-primary')}
    </footer>
  </form>`
}

function submitButton({ label, busy, danger, name }: SubmitButton, style: string): Html {
  return html`<button type="submit" class="btn ${danger ? 'btn-danger' : style}" name="${name}" data-busy="${busy}"
    >${label}</button>`
}

/**
 * Submits an open dialog through the pressed button. Success closes the dialog and is returned. A refusal is
 * shown in it and gives null.
 */
export async function submitDialog<T>(
  button: HTMLButtonElement,
  busyLabel: string,
  send: () => Answer<T> | Promise<Answer<T>>,
): Promise<Success<T> | null> {
  const box = button.closest('.modal-content') as HTMLElement
  hideRefusal(box)
  const answer = await submitWithButton(button, busyLabel, send)
  if (!answer) return null
  if (answer.ok) {
    if (box.isConnected) closeModal(true)
    return answer
  }
  const { field, message } = answer
  // An empty message means that the user cancelled a follow-up question.
  if (!message) return null
  if (!box.isConnected) showToast(message, 'error')
  else if (!field || !showFieldError(box, field, message)) showRefusal(box, answer, button)
  if (answer.code === APPROVAL_REQUIRED) showApprovalField(box)
  return null
}

/**
 * Submits a form while its button shows progress. Resolves to undefined without submitting if the button is
 * already busy, or if the user rejects an unlikely date.
 */
export function submitWithButton<T>(
  button: HTMLButtonElement,
  busyLabel: string,
  work: () => T | Promise<T>,
): Promise<T | undefined> {
  const holder = button.closest('form, .modal-content') ?? button.parentElement ?? button
  return runWithBusyButton(button, busyLabel, async () =>
    (await confirmUnlikelyDays(holder)) ? submitForm(holder, work) : undefined,
  )
}

/**
 * Shows progress on a button during work that may take minutes. Unlike `submitWithButton`, it shows no note
 * about a late answer and sends no form key.
 */
export async function runWithBusyButton<T>(
  button: HTMLButtonElement,
  busyLabel: string,
  work: () => Promise<T>,
): Promise<T | undefined> {
  if (button.disabled) return undefined
  const label = [...button.childNodes]
  const hadFocus = document.activeElement === button
  button.disabled = true
  button.ariaBusy = 'true'
  button.replaceChildren(busyLabel)
  try {
    return await work()
  } finally {
    button.replaceChildren(...label)
    button.ariaBusy = null
    button.disabled = false
    if (hadFocus && document.activeElement === document.body) button.focus()
  }
}

/**
 * Submits an action on a row, such as posting, with a toast while it runs. A row has no dialog, and its
 * button may be redrawn meanwhile.
 */
export async function submitWithToast<T>(
  record: string,
  busyLabel: string,
  work: () => Promise<T>,
): Promise<T | undefined> {
  let result: T | undefined
  await runUnlessBusy(record, async () => {
    const note = showBusyToast(busyLabel)
    try {
      result = await submitForm(note, work)
    } finally {
      hideToast(note)
    }
  })
  return result
}

export interface Question<Fields, T> extends Omit<FormDialog<Fields, T>, 'body'> {
  /** What will happen, and to which record. */
  text: string
  /** Further fields, such as an `approvalField`. */
  more?: Html
}

/** Asks for confirmation before an action that cannot be undone. */
export function confirmDialog<Fields extends FieldValues<Fields>, T>({
  text,
  more,
  ...dialog
}: Question<Fields, T>): Promise<Success<T> | null> {
  return openForm({
    size: 'modal-sm',
    cancelLabel: 'تراجع',
    ...dialog,
    body: html`<p>${bidi(text)}</p>${more}`,
  })
}

/** Asks for a reason before voiding or deleting. `onSubmit` gets it as `reason`. */
export function reasonDialog<Fields extends FieldValues<Fields> & { reason: string }, T>({
  label = 'السبب',
  more,
  ...question
}: Question<Fields, T> & { label?: string }): Promise<Success<T> | null> {
  const reason = textareaField({ id: 'reason', label, required: true })
  return confirmDialog({ ...question, more: html`${reason}${more}` })
}

const hideRefusal = (box: HTMLElement): unknown => box.querySelector('.form-error')?.remove()

function showRefusal(box: HTMLElement, answer: Failure, button: HTMLButtonElement): void {
  const action = refusalActions.get(answer.code)?.(answer, box)
  const refusal = document.createElement('div')
  refusal.className = 'form-error'
  refusal.role = 'alert'
  if (typeof action === 'object') {
    render(
      refusal,
      html`${bidi(answer.message)}<button type="button" class="btn btn-sm way-out">${icon(action.icon ?? 'plus')}${action.label}</button>`,
    )
    refusal.querySelector('button')?.addEventListener('click', async () => {
      if (!(await suspendDialog(action.add))) return
      hideRefusal(box)
      button.focus()
    })
  } else render(refusal, bidi([answer.message, action].filter(Boolean).join(' ')))
  const body = box.querySelector('.modal-body') ?? box
  body.prepend(refusal)
  refusal.scrollIntoView({ block: 'nearest' })
}
