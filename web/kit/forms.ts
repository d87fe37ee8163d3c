import { once } from './act.ts'
import type { Answer, Failure, Success } from './api.ts'
import { bidi } from './bidi.ts'
import { daysAreMeant } from './days.ts'
import { describeFields } from './described.ts'
import {
  APPROVAL_REQUIRED,
  blameField,
  checkFields,
  checkTyped,
  demandApproval,
  type FieldValues,
  linesField,
  readFields,
} from './fields.ts'
import { focusFirst } from './focus.ts'
import { type Html, html, render } from './html.ts'
import { type IconName, icon } from './icons.ts'
import {
  cancelButton,
  closeModal,
  type Heading,
  keepDialog,
  type ModalSize,
  modalHeader,
  openModal,
} from './modal.ts'
import type { Picker } from './picker.ts'
import { noteOpening, sendForm } from './sending.ts'
import { hideToast, reportFailure, showNote, showToast } from './toast.ts'

/** What a form lacks, and the user can add without leaving it. */
export interface WayOut {
  label: string
  sign?: IconName
  /** Opens whatever it takes, while the form waits, and tells whether it is there now. */
  add(): Promise<boolean>
}

type FindWayOut = (refusal: Failure) => WayOut | string

const waysOut = new Map<string, FindWayOut>()

/**
 * Takes what forms offer beside a refusal with some code: a button, or words for whoever may not do it himself. The rooms
 * above know what can be done about it.
 */
export function heedRefusals(code: string, find: FindWayOut): void {
  waysOut.set(code, find)
}

export interface SubmitButton {
  label: string
  /** What the button says while the server works: "جاري الحفظ...". */
  busy: string
  /** For what deletes or cannot be taken back. */
  danger?: boolean
  /** The name under which the fields tell whether it was this button that was pressed. */
  name?: string
}

export interface FormDialog<Fields, T> extends Heading {
  size?: ModalSize
  /** The fields; their names are the names under which `onSubmit` gets what was entered. */
  body: Html
  submit: SubmitButton
  /** Other ways to send the form, such as keeping a draft of it. */
  others?: readonly SubmitButton[]
  /** What the button says that leaves the dialog, where "إلغاء" could be taken for the act itself. */
  leave?: string
  /**
   * Does the work. A refusal is shown in the dialog, which keeps what was entered. `drawn` is what the fields held when
   * it was opened: of a stored record only the `changesTo` it are sent.
   */
  onSubmit(fields: Fields, drawn: Fields): Answer<T> | Promise<Answer<T>>
  /** Those whose places `pickerField` keeps in the body. */
  pickers?: readonly Pick<Picker<never>, 'id' | 'element'>[]
  /** Completes the form that has just been opened. */
  onOpen?(form: HTMLFormElement): void
  /** What is said once it is done. */
  done?: string
  /** Stands at the other end of the footer: what else can be done with the record. */
  aside?: Html
}

/**
 * Asks for something in a dialog and gives the answer of its success, or null when the dialog was left without
 * one. A dialog that is replaced while the server works still gives what came of it.
 */
export async function openForm<Fields extends FieldValues<Fields>, T>(
  dialog: FormDialog<Fields, T>,
): Promise<Success<T> | null> {
  const left = openModal(formMarkup(dialog), dialog.size ?? 'modal-md')
  const form = document.querySelector('.modal-content > form') as HTMLFormElement
  noteOpening(form)
  const buttons = [...form.querySelectorAll<HTMLButtonElement>('.modal-footer [type=submit]')]
  let outcome: Promise<Success<T> | null> | null = null

  form.addEventListener('submit', (event) => {
    event.preventDefault()
    const button = buttons.find((one) => one === event.submitter) ?? (buttons.at(-1) as HTMLButtonElement)
    const isAtWork = buttons.some(({ ariaBusy }) => ariaBusy)
    if (isAtWork || button.disabled || event.submitter?.closest('.modal-body') || !checkFields(form)) return
    const pressed = Object.fromEntries(
      buttons.filter(({ name }) => name).map((one) => [one.name, one === button]),
    )
    const send = () => dialog.onSubmit({ ...pressed, ...readFields<Fields>(form) }, drawn)
    outcome = submitDialog(button, button.dataset.busy ?? '', send).catch((error) => {
      reportFailure(error)
      return null
    })
  })
  form.addEventListener('change', checkTyped)
  // Before the fields, which have a use of their own for the Enter key.
  form.addEventListener('keydown', (event) => sendByKeys(event, buttons.at(-1) as HTMLButtonElement), true)
  for (const { id, element } of dialog.pickers ?? []) placeOf(id, form).replaceWith(element)
  describeFields(form)
  dialog.onOpen?.(form)
  const drawn = readFields<Fields>(form)
  focusFirst(form)
  await left
  const success = await outcome
  if (success && dialog.done) showToast(dialog.done, 'success')
  return success
}

/** Ctrl+Enter sends a form from wherever its user is, also from a field of several lines. */
function sendByKeys(event: KeyboardEvent, button: HTMLButtonElement): void {
  if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return
  event.preventDefault()
  event.stopPropagation()
  // The field is left first, so that what was typed there counts.
  button.focus()
  button.click()
}

function placeOf(id: string, form: HTMLFormElement): Element {
  const place = form.querySelector(`[data-picker="${CSS.escape(id)}"]`)
  if (!place) throw new Error(`The form has no pickerField "${id}".`)
  return place
}

/** Lets the button of a dialog wait until its fields say what they have to. */
export function enableWhen<Fields extends FieldValues<Fields>>(
  form: HTMLFormElement,
  isReady: (fields: Fields) => boolean,
): void {
  const button = form.querySelector('.modal-footer [type=submit]') as HTMLButtonElement
  const follow = () => {
    if (!button.ariaBusy) button.disabled = !isReady(readFields<Fields>(form))
  }
  form.addEventListener('input', follow)
  follow()
}

/** The hidden button comes first, so that the Enter key sends the form whatever buttons its body holds. */
function formMarkup({
  body,
  submit,
  others = [],
  leave,
  aside,
  ...heading
}: FormDialog<never, unknown>): Html {
  return html`<form novalidate autocomplete="off">
    <button type="submit" hidden></button>
    ${modalHeader(heading)}
    <div class="modal-body">${body}</div>
    <footer class="modal-footer">
      ${aside && html`<div class="toolbar-box modal-first">${aside}</div>`}
      ${cancelButton(leave)}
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
 * Sends what an open dialog holds, by the button that was pressed. Success closes the dialog without a question
 * and is returned; a refusal is shown in it and gives null.
 */
export async function submitDialog<T>(
  button: HTMLButtonElement,
  busyLabel: string,
  send: () => Answer<T> | Promise<Answer<T>>,
): Promise<Success<T> | null> {
  const box = button.closest('.modal-content') as HTMLElement
  hideRefusal(box)
  const answer = await withBusy(button, busyLabel, send)
  if (!answer) return null
  if (answer.ok) {
    if (box.isConnected) closeModal(true)
    return answer
  }
  const { field, message } = answer
  // Whoever was asked once more and has thought better of it knows why.
  if (!message) return null
  if (!box.isConnected) showToast(message, 'error')
  else if (!field || !blameField(box, field, message)) showRefusal(box, answer, button)
  if (answer.code === APPROVAL_REQUIRED) demandApproval(box)
  return null
}

/**
 * Does the work of a form while its button shows that it runs. Pressed again meanwhile, or called off for the sake of a
 * day in it, nothing is done and the result is undefined.
 */
export function withBusy<T>(
  button: HTMLButtonElement,
  busyLabel: string,
  work: () => T | Promise<T>,
): Promise<T | undefined> {
  const holder = button.closest('form, .modal-content') ?? button.parentElement ?? button
  return showBusy(button, busyLabel, async () =>
    (await daysAreMeant(holder)) ? sendForm(holder, work) : undefined,
  )
}

/** The same for work that may take minutes, of which nobody has to be told that it is late. */
export async function showBusy<T>(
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
 * The same for what a row asks for, such as being posted: no dialog stands for it, and the row may be drawn anew
 * meanwhile, so a note says that it runs.
 */
export async function withNote<T>(
  record: string,
  busyLabel: string,
  work: () => Promise<T>,
): Promise<T | undefined> {
  let result: T | undefined
  await once(record, async () => {
    const note = showNote(busyLabel)
    try {
      result = await sendForm(note, work)
    } finally {
      hideToast(note)
    }
  })
  return result
}

export interface Question<Fields, T> extends Omit<FormDialog<Fields, T>, 'body'> {
  /** What is about to happen, and to what. */
  text: string
  /** Further fields, such as an `approvalField`. */
  more?: Html
}

/** Asks before something is done that cannot be taken back. */
export function confirmDialog<Fields extends FieldValues<Fields>, T>({
  text,
  more,
  ...dialog
}: Question<Fields, T>): Promise<Success<T> | null> {
  return openForm({ size: 'modal-sm', leave: 'تراجع', ...dialog, body: html`<p>${bidi(text)}</p>${more}` })
}

/** Asks why before something is voided or deleted. The answer arrives as the field `reason`. */
export function reasonDialog<Fields extends FieldValues<Fields> & { reason: string }, T>({
  label = 'السبب',
  more,
  ...question
}: Question<Fields, T> & { label?: string }): Promise<Success<T> | null> {
  const reason = linesField({ id: 'reason', label, required: true })
  return confirmDialog({ ...question, more: html`${reason}${more}` })
}

const hideRefusal = (box: HTMLElement): unknown => box.querySelector('.form-error')?.remove()

function showRefusal(box: HTMLElement, answer: Failure, button: HTMLButtonElement): void {
  const way = waysOut.get(answer.code)?.(answer)
  const refusal = document.createElement('div')
  refusal.className = 'form-error'
  refusal.role = 'alert'
  if (typeof way === 'object') {
    render(
      refusal,
      html`${bidi(answer.message)}<button type="button" class="btn btn-sm way-out">${icon(way.sign ?? 'plus')}${way.label}</button>`,
    )
    refusal.querySelector('button')?.addEventListener('click', async () => {
      if (!(await keepDialog(way.add))) return
      hideRefusal(box)
      button.focus()
    })
  } else render(refusal, bidi([answer.message, way].filter(Boolean).join(' ')))
  const body = box.querySelector('.modal-body') ?? box
  body.prepend(refusal)
  refusal.scrollIntoView({ block: 'nearest' })
}
