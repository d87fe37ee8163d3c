import { act } from './act.ts'
import type { Answer, Failure } from './api.ts'
import { bidi } from './bidi.ts'
import { type Html, html } from './html.ts'
import { icon } from './icons.ts'

export interface StatusCard {
  state: 'loading' | 'empty' | 'refused' | 'failed'
  title: string
  text?: string
  /** For support: an HTTP status or a technical message. */
  detail?: string
  actions?: Html
}

const ICONS = { loading: null, empty: 'empty', refused: 'lock', failed: 'unplugged' } as const

/** A card that a view shows in place of its content. */
export function statusCard({ state, title, text, detail, actions }: StatusCard): Html {
  const isUrgent = state === 'refused' || state === 'failed'
  const iconName = ICONS[state]
  return html`<div class="status-card" data-state="${state}" role="${isUrgent ? 'alert' : 'status'}">
    <span class="status-icon">${iconName && icon(iconName)}</span>
    <p class="status-title">${title}</p>
    ${text && html`<p class="status-text">${bidi(text)}</p>`}
    ${detail && html`<p class="status-detail"><bdi>${detail}</bdi></p>`}
    ${state === 'loading' && html`<p class="status-text status-late">لم يصل رد الخادم بعد. يمكنك الانتظار أو فتح شاشة أخرى.</p>`}
    ${actions && html`<div class="status-actions">${actions}</div>`}
  </div>`
}

export function loadingCard(title = 'جاري التحميل...'): Html {
  return statusCard({ state: 'loading', title })
}

export interface AnswerView<T> {
  /** Shown when the list has no rows. */
  empty: Omit<StatusCard, 'state'>
  /** Finds the list in the answer, if the answer is not the list itself. */
  rows?(data: T): readonly unknown[]
  /** The attribute that makes a button load again, such as `act('click', loadEntries)`. */
  retry: Html
}

/**
 * Draws an answer: its data through `draw`, or a card that says why there is none. `draw` never gets an empty
 * list. Only a successful answer is shown as "no records", never a failure.
 */
export function answerView<T>(
  answer: Answer<T>,
  { empty, rows, retry }: AnswerView<T>,
  draw: (data: T) => Html,
): Html {
  if (!answer.ok) return failureCard(answer, retry)
  const list = rows ? rows(answer.data) : answer.data
  return Array.isArray(list) && list.length === 0
    ? statusCard({ state: 'empty', ...empty })
    : draw(answer.data)
}

/** On reload the page finds the session expired and redirects to the sign-in. */
const signInAgain = () => location.reload()

/** A card for a refusal, or for a missing or unusable answer. The user can retry in both cases. */
export function failureCard({ status, code, message }: Failure, retry: Html, title?: string): Html {
  const isRefusal = status >= 200 && status < 500 && code !== 'NO_JSON'
  return statusCard({
    state: isRefusal ? 'refused' : 'failed',
    title: title ?? (isRefusal ? 'لا يمكن عرض هذه البيانات' : 'تعذر تحميل البيانات'),
    text: message,
    detail: isRefusal || !status ? undefined : `HTTP ${status}`,
    actions:
      status === 401
        ? html`<button type="button" class="btn btn-primary" ${act('click', signInAgain)}>${icon('user')}تسجيل الدخول من جديد</button>`
        : html`<button type="button" class="btn" ${retry}>${icon('refresh')}إعادة المحاولة</button>`,
  })
}
