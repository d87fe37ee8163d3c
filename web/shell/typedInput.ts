/**
 * Tracks unsaved input on the screen, so that neither a refresh nor leaving the screen discards it unnoticed.
 */
import { hasUnsavedDialogs } from '../kit/modal.ts'
import { viewContainer } from './router.ts'

type Field = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement

/** The value of each field when it was first focused. */
const initialStates = new Map<Field, string | boolean>()

export function watchInput(): void {
  document.addEventListener('focusin', ({ target }) => {
    const isField = target instanceof Element && target.matches('form :is(input, select, textarea)')
    if (isField && viewContainer()?.contains(target) && !initialStates.has(target as Field))
      initialStates.set(target as Field, stateOf(target as Field))
  })
  addEventListener('beforeunload', (event) => {
    if (!isLeaving && wouldLoseInput()) event.preventDefault()
  })
  // Links, the address bar and the back and forward buttons, if they lead to another screen of this page.
  globalThis.navigation?.addEventListener('navigate', (event) => {
    if (event.hashChange && event.cancelable && !event.defaultPrevented && !confirmLeaving())
      event.preventDefault()
  })
}

export function hasUnsavedInput(): boolean {
  return changedFields().length > 0
}

function changedFields(): Field[] {
  for (const field of initialStates.keys()) if (!field.isConnected) initialStates.delete(field)
  return [...initialStates].filter(([field, state]) => stateOf(field) !== state).map(([field]) => field)
}

/**
 * Whether leaving would lose input worth asking about. Filters of reports and forms marked `data-trial` are
 * quickly typed again.
 */
export function wouldLoseInput(): boolean {
  return (
    hasUnsavedDialogs() ||
    changedFields().some((field) => !field.closest('form:is([role=search], [data-trial])'))
  )
}

const QUESTION = 'هناك بيانات كتبتها ولم تُحفظ بعد. هل تريد مغادرة الشاشة وفقدانها؟'

/** Asks before unsaved input is discarded. After agreeing, the user is not asked again. */
export function confirmLeaving(): boolean {
  if (!wouldLoseInput()) return true
  const hasAgreed = confirm(QUESTION)
  if (hasAgreed) discardInput()
  return hasAgreed
}

/** Called after the user has agreed to discard the input. */
export function discardInput(): void {
  initialStates.clear()
}

let isLeaving = false

/** Leaves the page without asking about unsaved input. */
export function leaveWithoutAsking(leave: () => void): void {
  isLeaving = true
  leave()
}

/** Called after saving a form that stays on its screen. */
export const inputSaved = (form: HTMLFormElement): void => snapshotInput(form)()

let savedForms = 0

/** How many forms have been saved on their screen. Answers that were requested before a save may lack it. */
export const countSavedForms = (): number => savedForms

/**
 * Records the current values of a form. The returned function marks them as saved; anything typed in between
 * stays unsaved.
 */
export function snapshotInput(form: HTMLFormElement): () => void {
  const sent = [...initialStates.keys()].filter((field) => form.contains(field)).map(snapshotState)
  return () => {
    for (const [field, state] of sent) initialStates.set(field, state)
    savedForms++
  }
}

const snapshotState = (field: Field) => [field, stateOf(field)] as const

function stateOf(field: Field): string | boolean {
  return field.type === 'checkbox' || field.type === 'radio'
    ? (field as HTMLInputElement).checked
    : field.value
}
