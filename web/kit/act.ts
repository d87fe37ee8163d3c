/**
 * Connects markup with functions: an attribute names what to call, and one listener for each event calls it.
 *
 * - `act('click', saveEntry, id)` is for functions of the same file or imported ones.
 * - `callOnClick('openAddAccountModal', id)` is for functions of other subjects. It names them, because files must
 *   not import each other in circles. Such a function is a member of `erpModules`. To find it, search for its name:
 *   the file that defines it passes it to `addMembers`.
 *
 * In code, `callMember` calls a member. Descriptions of buttons name it as `call`.
 */
// Files imported without a name add listeners that every page needs.
import './selectOnClick.ts'
import type { Members } from '../members.ts'
import { type Html, html } from './html.ts'
import { missingLists } from './missingLists.ts'
import './pasted.ts'
import './repeatedClicks.ts'
import './searchKeys.ts'
import { reportFailure } from './toast.ts'
import './undoKey.ts'

/**
 * The global object that holds all members by their names. It also holds values that screens share, with names
 * such as `_selectedFiscalYear`. Each file declares the types of its values by declaration merging.
 */
export interface ErpModules {
  [name: string]: unknown
}

globalThis.erpModules ??= {}
export const erpModules: ErpModules = globalThis.erpModules

/** A function that is called by its name. If it needs a right, `isAllowed` tells whether the user has it. */
export interface Member {
  (...args: never[]): unknown
  isAllowed?(): boolean
}

/**
 * Adds functions that buttons and other screens call by name. The compiler checks these calls if the file
 * exports the result as `members`, and `web/members.ts` lists the file.
 */
export function addMembers<Added extends Record<string, Member>[]>(...added: Added): Joined<Added> {
  return Object.assign(erpModules, ...added)
}

type Joined<All> = All extends [infer First, ...infer Rest] ? First & Joined<Rest> : unknown

/**
 * Arguments are stored as JSON in an attribute, so a handler gets a copy. For a record from the server, pass
 * its id.
 */
export type ActArgument = string | number | boolean | null | ActArgument[] | { [key: string]: ActArgument }

/** The event as the handler gets it. `currentTarget` is the element with the attribute. */
export type ActEvent<Name extends keyof HTMLElementEventMap> = HTMLElementEventMap[Name] & {
  currentTarget: HTMLElement
}

type Handler = (...args: unknown[]) => unknown

const memberNames = new WeakMap<Handler, string>()
const listenedEvents = new Set<string>()
let registeredCount = 0

/**
 * An attribute that makes an element call a function: `<button ${act('click', postEntry, entry.id)}>`. The
 * function gets the arguments, then the event.
 * Every function passed here is kept as long as the page lives, so pass differences between elements as
 * arguments instead of creating a function for each row. Handlers run in the capture phase, before the
 * listeners of inner elements: keys that a picker may handle itself need a listener of their own.
 */
export function act<Name extends keyof HTMLElementEventMap, Args extends ActArgument[]>(
  event: Name,
  fn: NoInfer<(...args: [...Args, ActEvent<Name>]) => unknown>,
  ...args: Args
): Html {
  listenFor(event)
  return html`data-act-${event}="${JSON.stringify([registerHandler(fn as Handler), ...args])}"`
}

export type MemberName = keyof Members

/** The arguments of a member that markup calls. */
export type MarkupArguments<Name extends MemberName> = Stored<Parameters<Members[Name]>>
type Stored<Args extends unknown[]> = { [I in keyof Args]: Args[I] & ActArgument }

/** The name of a member and its arguments, as in descriptions of buttons. */
export type Call = {
  [Name in MemberName]: [] extends MarkupArguments<Name>
    ? { call: Name; args?: MarkupArguments<Name> }
    : { call: Name; args: MarkupArguments<Name> }
}[MemberName]

/** The names of all members that can be called with these arguments. */
export type MemberFor<Args extends unknown[]> = {
  [Name in MemberName]: Members[Name] extends (...args: Args) => unknown ? Name : never
}[MemberName]

/**
 * Like `act('click', …)`, for an `erpModules` member of another subject:
 * `<button ${callOnClick('openAddAccountModal', parentId)}>`. The member is looked up at the click and gets
 * the arguments without the event.
 */
export function callOnClick<Name extends MemberName>(member: Name, ...args: MarkupArguments<Name>): Html {
  return act('click', callMemberWith, member, args as ActArgument[])
}

/** Calls a member with arguments that the compiler cannot check, because markup or an address contains them. */
export const callMemberWith = (member: MemberName, args: ActArgument[]): unknown =>
  callMember(member, ...(args as never))

/**
 * Whether a script has defined this member and the user may call it. Buttons for other members should not be
 * drawn.
 */
export function hasMember(name: MemberName): boolean {
  const member = erpModules[name] as Member | undefined
  return typeof member === 'function' && (member.isAllowed?.() ?? true)
}

/** Calls a member by its name, where an import would go against the order of the folders. */
export function callMember<Name extends MemberName>(
  name: Name,
  ...args: Parameters<Members[Name]>
): ReturnType<Members[Name]> {
  const member = erpModules[name]
  if (typeof member !== 'function') throw new Error(`No script has defined erpModules.${name}.`)
  return member.apply(erpModules, args)
}

/**
 * Registers a function and returns its name in `erpModules`. The name ends in a number, because minified
 * functions share names and members may be replaced.
 */
function registerHandler(fn: Handler): string {
  let name = memberNames.get(fn)
  if (!name) {
    do name = `${fn.name}:${++registeredCount}`
    while (name in erpModules)
    memberNames.set(fn, name)
    erpModules[name] = fn
  }
  return name
}

/** Listens in the capture phase, to get events that do not bubble, and those that an inner listener stops. */
function listenFor(event: string): void {
  if (listenedEvents.has(event) || typeof document === 'undefined') return
  listenedEvents.add(event)
  document.addEventListener(event, dispatch, true)
  if (event !== 'click') return
  document.addEventListener('keydown', clickOnEnter)
  document.addEventListener('mousedown', rememberPressed, true)
  document.addEventListener('mouseup', clickRedrawn, true)
}

/** Buttons that open a record's details, recognised by the name of the member that they call. */
const VIEW_BUTTON = `:is([data-act-click*='"openView'], [data-act-click*='DetailsModal"'])`

/**
 * The Enter key clicks a row that has a click handler, as browsers do for buttons and links. On any other
 * focused row it opens the record's details.
 */
function clickOnEnter({ key, repeat, target, defaultPrevented }: KeyboardEvent): void {
  if (key !== 'Enter' || repeat || defaultPrevented || !(target instanceof HTMLElement)) return
  if (target.matches('[data-act-click]:not(a, button, input, select, textarea)')) target.click()
  else if (target.matches('tr')) target.querySelector<HTMLElement>(VIEW_BUTTON)?.click()
}

/** The element on which the mouse button was pressed. */
let pressed: Element | null = null

function rememberPressed(event: MouseEvent): void {
  pressed = event.button === 0 ? actingElement(event, 'click') : null
}

/**
 * A browser drops the click if its element was redrawn while the mouse button was down. This clicks the new
 * element instead.
 */
function clickRedrawn(event: MouseEvent): void {
  const element = actingElement(event, 'click')
  if (!pressed || pressed.isConnected || !(element instanceof HTMLElement)) return
  const call = element.dataset.actClick
  if (call === pressed.getAttribute('data-act-click') && handlerIn(call)) element.click()
}

/** Elements whose click handler is still running. Further clicks on them are ignored. */
let busyElements = new WeakSet<Element>()

/**
 * Called when a dialog opens. After closing it, the user may press the same button again, even if the lists
 * behind it are still being refreshed.
 */
export function forgetRunningClicks(): void {
  busyElements = new WeakSet()
}

async function dispatch(event: Event): Promise<void> {
  const element = actingElement(event)
  if (!element) return
  const call = element.getAttribute(`data-act-${event.type}`) ?? '[]'
  const fn = handlerIn(call)
  if (!fn) return
  const args = JSON.parse(call).slice(1)

  if (event.type === 'submit') event.preventDefault()
  // A form opened by this click must not report lists that something else has failed to load.
  if (event.type === 'click') missingLists.clear()
  // A repeated search is sent even if the previous one is still running, because its filters may differ.
  const ignoresRepeats =
    event.type === 'click' || (event.type === 'submit' && !element.matches('[role=search]'))
  const busy = busyElements
  if (ignoresRepeats && busy.has(element)) return
  if (ignoresRepeats) busy.add(element)
  try {
    await callWithTarget(element, event, () => fn(...args, event))
  } catch (error) {
    reportFailure(error)
  } finally {
    busy.delete(element)
  }
}

const busyRecords = new Set<string>()

/**
 * Runs `work` unless earlier work on the same record is still running. Then the call is dropped, even if it
 * came from another button.
 */
export async function runUnlessBusy(record: string, work: () => Promise<void>): Promise<void> {
  if (busyRecords.has(record)) return
  busyRecords.add(record)
  try {
    await work()
  } finally {
    busyRecords.delete(record)
  }
}

/**
 * The function that an attribute names, if this bundle has registered it. Another bundle on the page has its
 * own listener.
 */
function handlerIn(call: string | undefined): Handler | undefined {
  const [name] = JSON.parse(call ?? '[]')
  const fn = erpModules[name] as Handler
  return memberNames.get(fn) === name ? fn : undefined
}

/** Sets `currentTarget` during the call. As with any listener, it is gone after the first await. */
function callWithTarget(currentTarget: Element, event: Event, call: () => unknown): unknown {
  Object.defineProperty(event, 'currentTarget', { value: currentTarget, configurable: true })
  try {
    return call()
  } finally {
    Reflect.deleteProperty(event, 'currentTarget')
  }
}

/** The innermost element with a handler for the event, or null if a disabled control inside it was hit. */
function actingElement({ target, bubbles, type: own }: Event, type = own): Element | null {
  if (!(target instanceof Element)) return null
  const element = target.closest(`[data-act-${type}]`)
  if (!element || (!bubbles && element !== target)) return null
  const disabled = target.closest(':disabled')
  return disabled && element.contains(disabled) ? null : element
}
