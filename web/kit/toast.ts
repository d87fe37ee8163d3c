/** Short messages above everything else on the page, which disappear by themselves. */
import { bidi } from './bidi.ts'
import { render } from './html.ts'

export type ToastType = 'info' | 'success' | 'error' | 'warning'

export interface NotificationHost {
  __version: string
  /** Whether toasts can use the browser's top layer, which lies above every dialog. */
  supportsTopLayer: boolean
  show(
    message: string | null | undefined,
    type?: ToastType,
    options?: { duration?: number },
  ): HTMLElement | null
  clearAll(): void
  ensureHost(): HTMLElement | null
}

const HOST_ID = 'toast-container'
const DISPLAY_MS = 3500
const MAX_TOASTS = 6

/** Errors and warnings stay until they can be read: a fixed time to notice them, plus a time per letter. */
const NOTICE_MS = 2000
const LETTER_MS = 80

/**
 * Shows a short message. Screen readers announce errors and warnings at once, the others when they are idle.
 */
export function showToast(
  message: string | null | undefined,
  type: ToastType = 'info',
  durationMs?: number,
): void {
  QorveliumNotifications.show(message, type, { duration: durationMs })
}

/** Longer than any request takes. */
const BUSY_TOAST_MS = 3_600_000

/** Shows a message for as long as some work runs. The caller ends it with `hideToast`. */
export function showBusyToast(message: string): HTMLElement {
  const note = QorveliumNotifications.show(message, 'info', { duration: BUSY_TOAST_MS })
  return note ?? document.createElement('div')
}

let hideStep = (): void => {}

/**
 * Shows what a dialog that stays open has just done. The next such message replaces it, and it disappears
 * with the dialog, so that it never covers what the user does next.
 */
export function showDialogToast(message: string, within: Element): void {
  hideStep()
  const step = QorveliumNotifications.show(message, 'info')
  const watcher = new MutationObserver(() => within.isConnected || hideStep())
  hideStep = () => {
    watcher.disconnect()
    hideToast(step)
  }
  const dialogs = within.closest('#modal-container')
  if (dialogs) watcher.observe(dialogs, { childList: true })
}

let lastSuccessWarning: HTMLElement | null = null

/**
 * Shows a warning that accompanies a success. Only the latest stays, because saving several records may
 * repeat it.
 */
export function showSuccessWarning(message: string): void {
  hideToast(lastSuccessWarning)
  lastSuccessWarning = QorveliumNotifications.show(message, 'warning')
}

/** Reports an unexpected error: the user sees that something failed, the console shows the details. */
export function reportFailure(error: unknown): void {
  console.error(error)
  showToast('حدث خطأ غير متوقع ولم يكتمل الإجراء. يرجى المحاولة مرة أخرى.', 'error')
}

/** The toasts of this page. Several bundles on one page share them. */
export const QorveliumNotifications: NotificationHost = globalThis.QorveliumNotifications ?? startHost()

function startHost(): NotificationHost {
  const host = { __version: '1.0.0', supportsTopLayer: canPopOver(), show, clearAll, ensureHost }
  globalThis.QorveliumNotifications = host
  if (typeof document === 'undefined') return host

  if (host.supportsTopLayer) watchTopLayer()
  ensureHost()
  if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', ensureHost)
  return host
}

function canPopOver(): boolean {
  if (typeof HTMLElement === 'undefined') return false
  return 'showPopover' in HTMLElement.prototype && 'hidePopover' in HTMLElement.prototype
}

function ensureHost(): HTMLElement | null {
  if (!document.body) return null
  let host = document.getElementById(HOST_ID)
  if (!host) {
    host = document.createElement('div')
    host.id = HOST_ID
  }
  if (host.parentElement !== document.body) {
    if (isShown(host)) host.hidePopover()
    document.body.append(host)
  }
  if (!host.dataset.notificationHost) prepare(host)
  return host
}

function prepare(host: HTMLElement): void {
  host.dataset.notificationHost = 'global'
  host.role = 'region'
  host.ariaLabel = 'الإشعارات'
  host.ariaLive = 'polite'
  host.setAttribute('aria-relevant', 'additions')
  if (canPopOver()) host.popover = 'manual'
  host.dataset.notificationLayer = canPopOver() ? 'top-layer' : 'z-index-fallback'
}

const timers = new WeakMap<Element, ReturnType<typeof setTimeout>>()

function show(
  message: string | null | undefined,
  type: ToastType = 'info',
  { duration = 0 }: { duration?: number } = {},
): HTMLElement | null {
  const host = ensureHost()
  if (!host) return null

  const isUrgent = type === 'error' || type === 'warning'
  const toast = document.createElement('div')
  toast.className = `toast toast-${type || 'info'}`
  toast.role = isUrgent ? 'alert' : 'status'
  if (isUrgent) toast.ariaLive = 'assertive'
  toast.ariaAtomic = 'true'
  render(toast, bidi(message ?? ''))

  while (host.childElementCount >= MAX_TOASTS) hideToast(host.firstElementChild)
  host.append(toast)
  raiseHost(host)
  const readingMs = isUrgent ? NOTICE_MS + LETTER_MS * toast.textContent.length : 0
  const displayMs = Number.isFinite(duration) && duration > 0 ? duration : Math.max(DISPLAY_MS, readingMs)
  timers.set(
    toast,
    setTimeout(() => hideToast(toast), displayMs),
  )
  return toast
}

export function hideToast(toast: Element | null): void {
  const host = toast?.parentElement
  if (!toast || !host) return
  clearTimeout(timers.get(toast))
  toast.remove()
  if (host.childElementCount === 0 && isShown(host)) host.hidePopover()
}

function clearAll(): void {
  for (const toast of [...(document.getElementById(HOST_ID)?.children ?? [])]) hideToast(toast)
}

/** The element that enters the top layer last is painted above the others, so the host enters it again. */
function raiseHost(host: HTMLElement): void {
  if (host.dataset.notificationLayer !== 'top-layer') return
  try {
    if (isShown(host)) {
      if (!isCovered(host)) return
      host.hidePopover()
    }
    host.showPopover()
  } catch {
    host.removeAttribute('popover')
    host.dataset.notificationLayer = 'z-index-fallback'
  }
}

function isShown(host: HTMLElement): boolean {
  return canPopOver() && host.matches(':popover-open')
}

function isCovered(host: HTMLElement): boolean {
  return [...document.querySelectorAll('dialog:modal, :popover-open')].some((element) => element !== host)
}

/** Keeps toasts above dialogs and popovers that open after them. */
function watchTopLayer(): void {
  const raiseAbove = (opened?: EventTarget | null) => {
    const host = document.getElementById(HOST_ID)
    if (host && host !== opened && host.childElementCount > 0 && isShown(host)) raiseHost(host)
  }
  document.addEventListener(
    'toggle',
    (event) => {
      if (event.newState === 'open') raiseAbove(event.target)
    },
    true,
  )
  // A modal dialog is marked as open before it enters the top layer.
  new MutationObserver((changes) => {
    const opened = changes.some(({ target }) => target instanceof HTMLDialogElement && target.open)
    if (opened) setTimeout(raiseAbove, 0)
  }).observe(document, { subtree: true, attributeFilter: ['open'] })
}
