import { act, forgetClicks } from './act.ts'
import { bidi } from './bidi.ts'
import { focusFirst, keepTabInside, returnFocus } from './focus.ts'
import { type Html, html, render } from './html.ts'
import { type IconName, icon } from './icons.ts'

/** 480, 640, 960 and 1140 pixels wide. */
export type ModalSize = 'modal-sm' | 'modal-md' | 'modal-lg' | 'modal-xl'

type FieldState = string | boolean

/** Screens fill the fields of a dialog right after opening it; until somebody types, that is no change by him. */
const FILLING_MS = 150

const ABANDON_QUESTION =
  'هناك بيانات أو تعديلات غير محفوظة في النموذج. هل أنت متأكد من رغبتك في الإغلاق وفقدان البيانات المدخلة؟'

let modalInitialFormData: Map<string, FieldState> | null = null
let modalMouseDownTarget: EventTarget | null = null

/** The open dialog: whom to tell when it has left the page, and what had the focus before. */
let open: { left: () => void; opener: Element | null } | null = null

/** How many dialogs wait for those that have been opened over them, and in how many of them something was typed. */
let waiting = 0
let typedBehind = 0

/** What the next dialog does first, if the open one is to wait for it. */
let makeRoom: (() => void) | undefined

/** They bring back dialogs in which somebody was typing when another one came late. */
const covered: (() => void)[] = []

/**
 * Shows a dialog, in place of one that is open. Where something was typed, that one comes back afterwards. The promise is kept
 * once the dialog has left the page, in whatever way, so that nobody waits for it for ever. The act that has closed it returns
 * only after that, and a dialog that has taken its place has just begun: lists are refreshed where the act is done, not here.
 */
export function openModal(content: Html, customClass = ''): Promise<void> {
  if (open && !makeRoom && wouldBeMissed()) cover()
  makeRoom?.()
  makeRoom = undefined
  const opener = open ? open.opener : document.activeElement
  open?.left()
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
  holdWayBack()
  hideMenus()
  forgetClicks()
  focusFirst(box)
  watchFields(box)
  return new Promise((left) => {
    open = { left, opener }
  })
}

/**
 * Closes the dialog and tells whether it is closed. Edited fields are asked about first, unless the close is
 * forced: after a successful action it always is. A dialog stays while one of its buttons is at work, unless the
 * server has been silent for long.
 */
export function closeModal(force = false): boolean {
  // As a handler it may be given an event, which must not count as force.
  if (force !== true) {
    if (isAtWork() && !container().querySelector('.form-late')) return false
    const answer = globalThis._customModalCloseHandler?.()
    if (typeof answer === 'boolean') return answer
    if (hasModalUnsavedChanges() && !confirm(ABANDON_QUESTION)) return false
  }
  const closed = open
  open = null
  globalThis._customModalCloseHandler = null
  modalMouseDownTarget = null
  modalInitialFormData = null
  document.removeEventListener('keydown', handleKey)
  container().replaceChildren()
  if (closed?.opener) returnTo(closed.opener)
  closed?.left()
  if (closed) covered.pop()?.()
  return true
}

/** Whether somebody would be asked before he loses what he has typed. */
const wouldBeMissed = (): boolean =>
  hasModalUnsavedChanges() && !isAtWork() && !globalThis._customModalCloseHandler

function cover(): void {
  const focused = document.activeElement
  const bringBack = setAside()
  covered.push(() => {
    bringBack()
    if (focused instanceof HTMLElement) focused.focus()
  })
}

/**
 * Lets other dialogs be opened and done with while the open one waits, and then brings that back as it was left, with
 * all that was typed there: for what a form lacks and leads to, such as the first warehouse of a product. It stays in
 * sight until the first of them is there, but takes nothing more.
 */
export async function keepDialog<T>(work: () => Promise<T>): Promise<T> {
  const backdrop = container().firstElementChild
  if (!open || !(backdrop instanceof HTMLElement)) return work()
  const focused = document.activeElement
  let bringBack = () => {}
  backdrop.inert = true
  makeRoom = () => {
    bringBack = setAside()
  }
  try {
    return await work()
  } finally {
    makeRoom = undefined
    bringBack()
    backdrop.inert = false
    if (focused instanceof HTMLElement) focused.focus()
  }
}

/** Takes the open dialog off the page, and gives what puts it there again. */
function setAside(): () => void {
  const [kept, drawn, handler] = [open, modalInitialFormData, globalThis._customModalCloseHandler]
  const nodes = [...container().childNodes]
  const scrolled = [...container().querySelectorAll('*')]
    .filter(({ scrollTop }) => scrollTop > 0)
    .map((element) => [element, element.scrollTop] as const)
  const isTyped = hasModalUnsavedChanges()
  waiting++
  if (isTyped) typedBehind++
  open = null
  container().replaceChildren()
  return () => {
    closeModal(true)
    waiting--
    if (isTyped) typedBehind--
    container().replaceChildren(...nodes)
    open = kept
    modalInitialFormData = drawn
    globalThis._customModalCloseHandler = handler
    document.addEventListener('keydown', handleKey)
    for (const [element, top] of scrolled) element.scrollTop = top
  }
}

/** Whether a dialog waits for what is being done: then the screen behind it stays as it is. */
export const isAside = (): boolean => waiting > 0

/** What has opened the dialog may have been drawn anew behind it. */
function returnTo(opener: Element): void {
  if (!opener.isConnected) returnFocus(document, opener)
  else if (opener instanceof HTMLElement) opener.focus()
}

/**
 * Lets the open dialog decide about closes that are not forced. The handler answers true when it has closed the
 * dialog, false to keep it; any other answer leaves the decision to `closeModal`.
 */
export function setCustomModalCloseHandler(handler: () => unknown): void {
  globalThis._customModalCloseHandler = handler
}

/**
 * Whether a field of the open dialog differs from what it held at the start. Blanks at its ends don't count, and
 * neither do fields that were added later, unless an element marked `data-lines` is around them.
 */
export function hasModalUnsavedChanges(): boolean {
  if (!modalInitialFormData) return false
  for (const [key, state] of fieldStates()) {
    const initial = modalInitialFormData.get(key)
    if (initial !== undefined && trimmed(initial) !== trimmed(state)) return true
  }
  return false
}

/** The same of the open dialog and of those that wait behind it. */
export const wouldLoseDialog = (): boolean => typedBehind > 0 || hasModalUnsavedChanges()

export interface Heading {
  title: string
  /** A sign in front of the title. */
  sign?: IconName
  /** Says more, below the title. */
  note?: string
}

/** The head of a dialog: its title and the sign that closes it. */
export function modalHeader(heading: string | Heading): Html {
  const { title, sign, note }: Heading = typeof heading === 'string' ? { title: heading } : heading
  return html`<div class="modal-header">${sign && icon(sign)}<div class="modal-heading"
    ><h2 class="modal-title">${title}</h2>${note && html`<p class="modal-note">${bidi(note)}</p>`}</div
    ><button type="button" class="modal-close" aria-label="إغلاق" ${act('click', closeModal, false)}
    >${icon('close')}</button></div>`
}

/** The button that leaves a dialog without doing anything. */
export function cancelButton(label = 'إلغاء'): Html {
  return html`<button type="button" class="btn" ${act('click', closeModal, false)}>${label}</button>`
}

const isAtWork = (): boolean => container().querySelector('button[aria-busy="true"], [inert]') !== null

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

/** The picture of the fields is taken at once, and again when the screen has filled them, unless the user was faster. */
function watchFields(box: HTMLElement): void {
  captureModalInitialState()
  const filled = setTimeout(() => box.isConnected && captureModalInitialState(), FILLING_MS)
  box.addEventListener('input', ({ isTrusted }) => isTrusted && clearTimeout(filled), true)
}

function captureModalInitialState(): void {
  modalInitialFormData = new Map(fieldStates())
}

/** What somebody has searched for is no loss. */
function fieldStates(): [key: string, state: FieldState][] {
  const fields = container().querySelectorAll<HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement>(
    ':is(input:not([type=search]), select, textarea):not([role=search] *)',
  )
  const seen = new Map<string, number>()
  const states = [...fields].map((field, position): [string, FieldState] => {
    const name = field.id || field.name || `field_${position}`
    // Radio buttons and the lines of a table share their names; each must be compared with itself.
    const nth = seen.get(name) ?? 0
    seen.set(name, nth + 1)
    return [nth ? `${name} ${nth}` : name, stateOf(field)]
  })
  for (const [i, lines] of container().querySelectorAll('[data-lines]').entries()) {
    const filled = [...fields].filter((field) => lines.contains(field)).map(stateOf)
    states.push([`lines ${i}`, filled.filter(Boolean).join('\n')])
  }
  return states
}

function stateOf(field: HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement): FieldState {
  const isChoice = field instanceof HTMLInputElement && (field.type === 'checkbox' || field.type === 'radio')
  return isChoice ? field.checked : field.value
}

function trimmed(state: FieldState): FieldState {
  return typeof state === 'string' ? state.trim() : state
}

/** Lets the browser's way back close the dialog before it leads anywhere. */
function holdWayBack(): void {
  const { navigation } = globalThis
  if (!navigation) return
  // A step that leaves the page cannot be held back, so there has to be one before it.
  const before = navigation.entries()[(navigation.currentEntry?.index ?? 0) - 1]
  if (!before?.sameDocument) history.pushState(history.state, '')
}

// From the start, and so before those who ask about the screen behind the dialog: one question is enough.
globalThis.navigation?.addEventListener('navigate', closeInstead)

function closeInstead(event: NavigateEvent): void {
  if (!open || event.navigationType !== 'traverse' || !event.cancelable) return
  event.preventDefault()
  setTimeout(() => closeModal())
}

/** An open menu lies above everything else on the page, and so above the dialog that was called from it. */
function hideMenus(): void {
  for (const menu of document.querySelectorAll<HTMLElement>(':popover-open'))
    if (menu.popover === 'auto') menu.hidePopover()
}

/** Only a press and a release that are both on the backdrop close: a selection dragged out of a field doesn't. */
function watchBackdrop(backdrop: HTMLElement): void {
  backdrop.addEventListener('mousedown', (event) => {
    modalMouseDownTarget = event.target
  })
  backdrop.addEventListener('mouseup', (event) => {
    const isClick = modalMouseDownTarget === backdrop && event.target === backdrop
    modalMouseDownTarget = null
    if (isClick) closeModal()
  })
}

/** A list or menu inside the dialog that takes a key for itself prevents its default. */
function handleKey(event: KeyboardEvent): void {
  const box = openBox()
  if (!box || event.defaultPrevented) return
  if (event.key === 'Escape') closeModal()
  else if (event.key === 'Tab') keepTabInside(box, event)
}
