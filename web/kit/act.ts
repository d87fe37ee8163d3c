import './clicks.ts'
import { type Html, html } from './html.ts'
import './pasted.ts'
import './presses.ts'
import './searches.ts'
import { reportFailure } from './toast.ts'
import './undone.ts'

/**
 * The members that the screens share with each other and with the page. A screen joins with `Object.assign` and
 * names the types of its members by declaration merging.
 */
export interface ErpModules {
  [name: string]: unknown
}

globalThis.erpModules ??= {}
export const erpModules: ErpModules = globalThis.erpModules

/** What an attribute can carry. A handler gets a copy; for a record from the server, hand over its id. */
export type Data = string | number | boolean | null | Data[] | { [key: string]: Data }

/** The event as the handler gets it; `currentTarget` is the element that bears the attribute. */
export type ActEvent<Name extends keyof HTMLElementEventMap> = HTMLElementEventMap[Name] & {
  currentTarget: HTMLElement
}

type Handler = (...args: unknown[]) => unknown

const names = new WeakMap<Handler, string>()
const served = new Set<string>()
let count = 0

/**
 * An attribute by which an element calls a function: `<button ${act('click', postEntry, entry.id)}>`. The
 * arguments travel as data, the event comes after them. What differs between elements belongs in the arguments:
 * every function given here is kept for the life of the page, also one made anew for each row. It runs before what
 * the elements inside do themselves: keys that a picker may take for itself need a listener of their own.
 */
export function act<Name extends keyof HTMLElementEventMap, Args extends Data[]>(
  event: Name,
  fn: NoInfer<(...args: [...Args, ActEvent<Name>]) => unknown>,
  ...args: Args
): Html {
  serve(event)
  return html`data-act-${event}="${JSON.stringify([memberName(fn as Handler), ...args])}"`
}

/**
 * The same for a member that another subject brings: `<button ${callOnClick('openAddAccountModal', parentId)}>`. It
 * is looked up when it is called, and gets the arguments without the event.
 */
export function callOnClick(member: string, ...args: Data[]): Html {
  return act('click', callWith, member, args)
}

const callWith = (member: string, args: Data[]) => callMember(member, ...args)

/** A member that is not for everybody says itself whether this user may call it. */
export interface Member {
  (...args: never[]): unknown
  isAllowed?(): boolean
}

/** Whether a script has brought a member that this user may call. What would call another one is better not offered. */
export function hasMember(name: string): boolean {
  const member = erpModules[name] as Member | undefined
  return typeof member === 'function' && (member.isAllowed?.() ?? true)
}

/** Calls a member by its name, where importing its subject would turn the order of the rooms round. */
export function callMember(name: string, ...args: unknown[]): unknown {
  const member = erpModules[name]
  if (typeof member !== 'function') throw new Error(`No script has brought erpModules.${name}.`)
  return member.apply(erpModules, args)
}

/** Minified functions share their names, and members may be replaced; the number keeps each function apart. */
function memberName(fn: Handler): string {
  let name = names.get(fn)
  if (!name) {
    do name = `${fn.name}:${++count}`
    while (name in erpModules)
    names.set(fn, name)
    erpModules[name] = fn
  }
  return name
}

/** On the way down, so that events which do not bubble arrive too and nobody further in can hold one back. */
function serve(event: string): void {
  if (served.has(event) || typeof document === 'undefined') return
  served.add(event)
  document.addEventListener(event, dispatch, true)
  if (event !== 'click') return
  document.addEventListener('keydown', clickByKey)
  document.addEventListener('mousedown', notePressed, true)
  document.addEventListener('mouseup', clickRedrawn, true)
}

/** Calls the members that show a record. */
const VIEW_BUTTON = `:is([data-act-click*='"openView'], [data-act-click*='DetailsModal"'])`

/**
 * A row that acts on a click does so by the Enter key too, as buttons and links do by themselves. Any other row that has
 * the focus opens its record.
 */
function clickByKey({ key, repeat, target, defaultPrevented }: KeyboardEvent): void {
  if (key !== 'Enter' || repeat || defaultPrevented || !(target instanceof HTMLElement)) return
  if (target.matches('[data-act-click]:not(a, button, input, select, textarea)')) target.click()
  else if (target.matches('tr')) target.querySelector<HTMLElement>(VIEW_BUTTON)?.click()
}

/** What the mouse button went down on. */
let pressed: Element | null = null

function notePressed(event: MouseEvent): void {
  pressed = event.button === 0 ? actingElement(event, 'click') : null
}

/** The browser drops the click when its element was drawn anew under the pressed button. The new one gets it. */
function clickRedrawn(event: MouseEvent): void {
  const element = actingElement(event, 'click')
  if (!pressed || pressed.isConnected || !(element instanceof HTMLElement)) return
  const call = element.dataset.actClick
  if (call === pressed.getAttribute('data-act-click') && functionIn(call)) element.click()
}

/** Elements whose click is still being worked on: pressed again meanwhile, they do nothing. */
let atWork = new WeakSet<Element>()

/**
 * Called when a dialog opens, which nobody can click past. Whoever comes back from it may press the same button again,
 * although the lists behind it are still being refreshed.
 */
export function forgetClicks(): void {
  atWork = new WeakSet()
}

async function dispatch(event: Event): Promise<void> {
  const element = actingElement(event)
  if (!element) return
  const call = element.getAttribute(`data-act-${event.type}`) ?? '[]'
  const fn = functionIn(call)
  if (!fn) return
  const args = JSON.parse(call).slice(1)

  if (event.type === 'submit') event.preventDefault()
  // Whoever searches anew means other filters, and what he asks for overtakes what is on its way.
  const isAct = event.type === 'click' || (event.type === 'submit' && !element.matches('[role=search]'))
  const working = atWork
  if (isAct && working.has(element)) return
  if (isAct) working.add(element)
  try {
    await withTarget(element, event, () => fn(...args, event))
  } catch (error) {
    reportFailure(error)
  } finally {
    working.delete(element)
  }
}

const recordsAtWork = new Set<string>()

/** Does one thing at a time to a record: what comes while the first is on its way, from whichever button, is dropped. */
export async function once(record: string, work: () => Promise<void>): Promise<void> {
  if (recordsAtWork.has(record)) return
  recordsAtWork.add(record)
  try {
    await work()
  } finally {
    recordsAtWork.delete(record)
  }
}

/** Another bundle on the same page listens as well and serves its own functions. */
function functionIn(call: string | undefined): Handler | undefined {
  const [name] = JSON.parse(call ?? '[]')
  const fn = erpModules[name] as Handler
  return names.get(fn) === name ? fn : undefined
}

/** Lends the event its element. As with any listener that holds until the first await. */
function withTarget(currentTarget: Element, event: Event, call: () => unknown): unknown {
  Object.defineProperty(event, 'currentTarget', { value: currentTarget, configurable: true })
  try {
    return call()
  } finally {
    Reflect.deleteProperty(event, 'currentTarget')
  }
}

/** The innermost element that asks for the event, unless a disabled control inside it was meant. */
function actingElement({ target, bubbles, type: own }: Event, type = own): Element | null {
  if (!(target instanceof Element)) return null
  const element = target.closest(`[data-act-${type}]`)
  if (!element || (!bubbles && element !== target)) return null
  const disabled = target.closest(':disabled')
  return disabled && element.contains(disabled) ? null : element
}
