/** Keeps in view what somebody has typed and not saved yet, so that neither a refresh nor a slip takes it away. */
import { wouldLoseDialog } from '../kit/modal.ts'
import { viewContainer } from './router.ts'

type Field = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement

/** What each field held when the user came to it. */
const before = new Map<Field, string | boolean>()

export function watchInput(): void {
  document.addEventListener('focusin', ({ target }) => {
    const isField = target instanceof Element && target.matches('form :is(input, select, textarea)')
    if (isField && viewContainer()?.contains(target) && !before.has(target as Field))
      before.set(target as Field, stateOf(target as Field))
  })
  addEventListener('beforeunload', (event) => {
    if (!isLeaving && wouldLoseInput()) event.preventDefault()
  })
  // Links, addresses and the ways back and forward, which all lead to another screen of this page.
  globalThis.navigation?.addEventListener('navigate', (event) => {
    if (event.hashChange && event.cancelable && !event.defaultPrevented && !mayLeave()) event.preventDefault()
  })
}

export function holdsUnsavedInput(): boolean {
  return changedFields().length > 0
}

function changedFields(): Field[] {
  for (const field of before.keys()) if (!field.isConnected) before.delete(field)
  return [...before].filter(([field, state]) => stateOf(field) !== state).map(([field]) => field)
}

/** What a report is to show, and what is typed to try something, is soon typed again; nobody wants to be asked about it. */
export function wouldLoseInput(): boolean {
  return (
    wouldLoseDialog() ||
    changedFields().some((field) => !field.closest('form:is([role=search], [data-trial])'))
  )
}

const QUESTION = 'هناك بيانات كتبتها ولم تُحفظ بعد. هل تريد مغادرة الشاشة وفقدانها؟'

/** Asks before typed input is lost. Whoever goes is not asked again. */
export function mayLeave(): boolean {
  if (!wouldLoseInput()) return true
  const isMeant = confirm(QUESTION)
  if (isMeant) giveUpInput()
  return isMeant
}

/** For a user who has agreed to lose what is typed on the screen. */
export function giveUpInput(): void {
  before.clear()
}

let isLeaving = false

/** Leaves the page without a question, where it must not go on. */
export function leaveAtOnce(leave: () => void): void {
  isLeaving = true
  leave()
}

/** For a form that stays on the screen after its input has been saved. */
export const inputSaved = (form: HTMLFormElement): void => noteInput(form)()

/** Gives what counts as saved whatever the form holds now, and nothing that is typed until it is called. */
export function noteInput(form: HTMLFormElement): () => void {
  const sent = [...before.keys()].filter((field) => form.contains(field)).map(noteState)
  return () => {
    for (const [field, state] of sent) before.set(field, state)
  }
}

const noteState = (field: Field) => [field, stateOf(field)] as const

function stateOf(field: Field): string | boolean {
  return field.type === 'checkbox' || field.type === 'radio'
    ? (field as HTMLInputElement).checked
    : field.value
}
