/** The page at "/": tells whoever has just started the server whether it runs. */
import { formatDateTime } from '../../core/dates.ts'
import { type Answer, callApi } from '../kit/api.ts'
import { withBusy } from '../kit/forms.ts'

const CHECK_INTERVAL_MS = 30_000

interface ServerTime {
  utc: string
  clientTimezone: string
}

const [state, detail, retry] = ['state', 'detail', 'retry'].map((id) => document.getElementById(id)) as [
  HTMLElement,
  HTMLElement,
  HTMLButtonElement,
]

async function check(): Promise<void> {
  const health = await callApi('GET', 'health')
  show(health.ok ? await callApi<ServerTime>('GET', 'public/time') : health)
}

function show(time: Answer<ServerTime>): void {
  state.className = time.ok ? 'text-success' : 'text-danger'
  state.textContent = time.ok ? 'الخادم يعمل' : 'الخادم لا يستجيب'
  detail.textContent = time.ok ? `توقيت الخادم: ${timeText(time.data)}` : time.message
  retry.hidden = time.ok
}

function timeText({ utc, clientTimezone }: ServerTime): string {
  return formatDateTime(utc, { timeZone: clientTimezone, monthFormat: 'long' })
}

retry.addEventListener('click', () => withBusy(retry, 'جاري الاتصال...', check))
setInterval(check, CHECK_INTERVAL_MS)
check()
