/** The dialogs of a page. One is open at a time; others can wait behind it with everything typed in them. */
import {
  type ActArgument,
  act,
  callMemberWith,
  forgetRunningClicks,
  type MarkupArguments,
  type MemberName,
} from './act.ts'
import { bidi } from './bidi.ts'
import { focusFirst, keepTabInside, returnFocus } from './focus.ts'
import { type Html, html, render } from './html.ts'
import { type IconName, icon } from './icons.ts'

/** 480, 640, 960 and 1140 pixels wide. */
export type ModalSize = 'modal-sm' | 'modal-md' | 'modal-lg' | 'modal-xl'

type FieldState = string | boolean

/**
 * Screens may fill the fields shortly after opening a dialog. Until the user types, such changes do not count
 * as unsaved.
 */
const FILLING_MS = 150

const ABANDON_QUESTION =
  'هناك بيانات أو تعديلات غير محفوظة في النموذج. هل أنت متأكد من رغبتك في الإغلاق وفقدان البيانات المدخلة؟'

interface Dialog {
  /** Called when it has left the page. */
  left(): void
  /** The element that had the focus before. */
  opener: Element | null
  /** Its fields before the user has changed any. */
  initialFields: Map<string, FieldState>
}

let openDialog: Dialog | null = null

/** The dialogs waiting behind the open one. */
const waitingDialogs = new Set<{ hasChanges: boolean }>()

/** Puts the open dialog aside before the next one opens. Set by `suspendDialog`. */
let putOpenDialogAside: (() => void) | undefined

/** Callbacks that bring back dialogs with unsaved changes, which another dialog has covered. */
const restoreCovered: (() => void)[] = []

/**
 * Shows a dialog in place of the open one. If that has unsaved changes, it returns afterwards.
 * The promise resolves once the dialog has left the page: after an action, when cancelled, or when another
 * dialog replaces it. Refresh lists where an action completes, not after this promise: by then the action may
 * not have returned yet, and another dialog may have just opened.
 */
export function openModal(content: Html, customClass = ''): Promise<void> {
  if (openDialog && !putOpenDialogAside && asksBeforeClosing()) coverDialog()
  putOpenDialogAside?.()
  putOpenDialogAside = undefined
  const opener = openDialog ? openDialog.opener : document.activeElement
  openDialog?.left()
  globalThis._customModalCloseHandler = null
  render(
    container(),
    html`<div id="modal-backdrop" class="modal-backdrop active"
      ><div class="modal-content ${customClass}" role="dialog" aria-modal="true" tabindex="-1">${content}</div></div>`,
  )
  const box = openBox() as HTMLElement
  box.ariaLabel = box.querySelector('.modal-title')?.textContent ?? null
  watchBackdrop(box.parentElement as HTMLElement)
  document.addEventListener('keydown', handleKey)
  ensureHistoryEntry()
  hideMenus()
  forgetRunningClicks()
  focusFirst(box)
  return new Promise((left) => {
    openDialog = { left, opener, initialFields: fieldStates() }
    watchFields(box, openDialog)
  })
}

/**
 * Closes the dialog and returns whether it is closed. Asks before discarding unsaved changes, unless `force`
 * is true, as it always is after a successful action. While a request of the dialog is running it stays open,
 * until the request is late.
 */
export function closeModal(force = false): boolean {
  // Event handlers pass an event, which must not count as force.
  if (force !== true) {
    if (isSubmitting() && !container().querySelector('.form-late')) return false
    const answer = globalThis._customModalCloseHandler?.()
    if (typeof answer === 'boolean') return answer
    if (hasModalUnsavedChanges() && !confirm(ABANDON_QUESTION)) return false
  }
  const closed = openDialog
  openDialog = null
  globalThis._customModalCloseHandler = null
  document.removeEventListener('keydown', handleKey)
  container().replaceChildren()
  if (closed?.opener) returnFocusTo(closed.opener)
  closed?.left()
  if (closed) restoreCovered.pop()?.()
  return true
}

/** Like `callOnClick`, for buttons of a dialog that is closed first. */
export function leaveOnClick<Name extends MemberName>(member: Name, ...args: MarkupArguments<Name>): Html {
  return act('click', leaveAndCall, member, args as ActArgument[])
}

const leaveAndCall = (member: MemberName, args: ActArgument[]): unknown =>
  closeModal() && callMemberWith(member, args)

/** Whether closing the dialog would ask about unsaved changes. */
const asksBeforeClosing = (): boolean =>
  hasModalUnsavedChanges() && !isSubmitting() && !globalThis._customModalCloseHandler

function coverDialog(): void {
  const focused = document.activeElement
  const bringBack = detachDialog()
  restoreCovered.push(() => {
    bringBack()
    if (focused instanceof HTMLElement) focused.focus()
  })
}

/**
 * Runs `work`, which may open other dialogs, and then restores the open dialog with everything typed in it.
 * For records that a form needs and the user can add meanwhile, such as a product's first warehouse. The
 * dialog stays visible but inert until another one opens.
 */
export async function suspendDialog<T>(work: () => Promise<T>): Promise<T> {
  const backdrop = container().firstElementChild
  if (!openDialog || !(backdrop instanceof HTMLElement)) return work()
  const focused = document.activeElement
  let bringBack = () => {}
  backdrop.inert = true
  putOpenDialogAside = () => {
    bringBack = detachDialog()
  }
  try {
    return await work()
  } finally {
    putOpenDialogAside = undefined
    bringBack()
    backdrop.inert = false
    if (focused instanceof HTMLElement) focused.focus()
  }
}

/** Takes the open dialog off the page. Returns a function that restores it. */
function detachDialog(): () => void {
  const kept = openDialog
  const handler = globalThis._customModalCloseHandler
  const nodes = [...container().childNodes]
  const scrolled = [...container().querySelectorAll('*')]
    .filter(({ scrollTop }) => scrollTop > 0)
    .map((element) => [element, element.scrollTop] as const)
  const waiting = { hasChanges: hasModalUnsavedChanges() }
  waitingDialogs.add(waiting)
  openDialog = null
  container().replaceChildren()
  return () => {
    closeModal(true)
    waitingDialogs.delete(waiting)
    container().replaceChildren(...nodes)
    openDialog = kept
    globalThis._customModalCloseHandler = handler
    document.addEventListener('keydown', handleKey)
    for (const [element, top] of scrolled) element.scrollTop = top
  }
}

/** Whether a dialog is waiting behind the current work. The screen must then not be changed. */
export const isDialogWaiting = (): boolean => waitingDialogs.size > 0

/** If the button that opened the dialog was redrawn meanwhile, the focus goes to the new one. */
function returnFocusTo(opener: Element): void {
  if (!opener.isConnected) returnFocus(document, opener)
  else if (opener instanceof HTMLElement) opener.focus()
}

/**
 * Lets the open dialog decide about closes that are not forced. The handler returns true if it has closed the
 * dialog, false to keep it open, and anything else to leave the decision to `closeModal`.
 */
export function setCustomModalCloseHandler(handler: () => unknown): void {
  globalThis._customModalCloseHandler = handler
}

/**
 * Whether a field of the open dialog has changed since it opened. Surrounding blanks don't count. Fields
 * added later count only inside an element marked `data-lines`.
 */
export function hasModalUnsavedChanges(): boolean {
  if (!openDialog) return false
  for (const [key, state] of fieldStates()) {
    const initial = openDialog.initialFields.get(key)
    if (initial !== undefined && trimmed(initial) !== trimmed(state)) return true
  }
  return false
}

/** Whether the open dialog or one that waits behind it has unsaved changes. */
export const hasUnsavedDialogs = (): boolean =>
  [...waitingDialogs].some(({ hasChanges }) => hasChanges) || hasModalUnsavedChanges()

export interface Heading {
  title: string
  /** A symbol in front of the title. */
  icon?: IconName
  /** A text below the title. */
  note?: string
}

/** The header of a dialog, with its title and close button. */
export function modalHeader(heading: string | Heading): Html {
  const { title, icon: iconName, note }: Heading = typeof heading === 'string' ? { title: heading } : heading
  return html`<div class="modal-header">${iconName && icon(iconName)}<div class="modal-heading"
    ><h2 class="modal-title">${title}</h2>${note && html`<p class="modal-note">${bidi(note)}</p>`}</div
    ><button type="button" class="modal-close" aria-label="إغلاق" ${act('click', closeModal, false)}
    >${icon('close')}</button></div>`
}

/** The button that closes a dialog without any action. */
export function cancelButton(label = 'إلغاء'): Html {
  return html`<button type="button" class="btn" ${act('click', closeModal, false)}>${label}</button>`
}

const isSubmitting = (): boolean => container().querySelector('button[aria-busy="true"], [inert]') !== null

function container(): HTMLElement {
  const existing = document.getElementById('modal-container')
  if (existing) return existing
  const created = document.createElement('div')
  created.id = 'modal-container'
  document.body.append(created)
  return created
}

function openBox(): HTMLElement | null {
  return container().querySelector<HTMLElement>('.modal-content')
}

/** Records the initial fields again after the screen has filled them, unless the user types first. */
function watchFields(box: HTMLElement, dialog: Dialog): void {
  const filled = setTimeout(() => {
    if (box.isConnected) dialog.initialFields = fieldStates()
  }, FILLING_MS)
  box.addEventListener('input', ({ isTrusted }) => isTrusted && clearTimeout(filled), true)
}

/** Search fields do not count as data. */
function fieldStates(): Map<string, FieldState> {
  const fields = container().querySelectorAll<HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement>(
    ':is(input:not([type=search]), select, textarea):not([role=search] *)',
  )
  const seen = new Map<string, number>()
  const states = [...fields].map((field, position): [string, FieldState] => {
    const name = field.id || field.name || `field_${position}`
    // Radio buttons and table lines share names, so each field is compared by its position among them.
    const nth = seen.get(name) ?? 0
    seen.set(name, nth + 1)
    return [nth ? `${name} ${nth}` : name, stateOf(field)]
  })
  for (const [i, lines] of container().querySelectorAll('[data-lines]').entries()) {
    const filled = [...fields].filter((field) => lines.contains(field)).map(stateOf)
    states.push([`lines ${i}`, filled.filter(Boolean).join('\n')])
  }
  return new Map(states)
}

function stateOf(field: HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement): FieldState {
  const isChoice = field instanceof HTMLInputElement && (field.type === 'checkbox' || field.type === 'radio')
  return isChoice ? field.checked : field.value
}

function trimmed(state: FieldState): FieldState {
  return typeof state === 'string' ? state.trim() : state
}

/** Ensures that the browser's back button closes the dialog instead of leaving the page. */
function ensureHistoryEntry(): void {
  const { navigation } = globalThis
  if (!navigation) return
  // Navigation that leaves the page cannot be cancelled, so add a history entry to go back to.
  const before = navigation.entries()[(navigation.currentEntry?.index ?? 0) - 1]
  if (!before?.sameDocument) history.pushState(history.state, '')
}

// Registered on loading, to run before the listeners that ask about the screen behind the dialog: the user
// should get one question only.
globalThis.navigation?.addEventListener('navigate', closeOnBack)

function closeOnBack(event: NavigateEvent): void {
  if (!openDialog || event.navigationType !== 'traverse' || !event.cancelable) return
  event.preventDefault()
  setTimeout(() => closeModal())
}

/** An open menu lies in the top layer and would cover the dialog that was opened from it. */
function hideMenus(): void {
  for (const menu of document.querySelectorAll<HTMLElement>(':popover-open'))
    if (menu.popover === 'auto') menu.hidePopover()
}

/**
 * Closes the dialog only if the mouse is pressed and released on the backdrop, not after selecting text
 * beyond a field.
 */
function watchBackdrop(backdrop: HTMLElement): void {
  let pressed: EventTarget | null = null
  backdrop.addEventListener('mousedown', ({ target }) => {
    pressed = target
  })
  backdrop.addEventListener('mouseup', ({ target }) => {
    const isClick = pressed === backdrop && target === backdrop
    pressed = null
    if (isClick) closeModal()
  })
}

/** Lists and menus inside the dialog call `preventDefault` for keys that they handle. */
function handleKey(event: KeyboardEvent): void {
  const box = openBox()
  if (!box || event.defaultPrevented) return
  if (event.key === 'Escape') closeModal()
  else if (event.key === 'Tab') keepTabInside(box, event)
}
