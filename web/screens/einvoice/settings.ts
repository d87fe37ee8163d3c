/** Settings of the connection to the tax authority, as a dialog and as a tab of the company settings. */
import type { EtaSettings } from '../../../src/einvoice/settings.ts'
import { isEgyptCompany } from '../../engines/index.ts'
import {
  type ActEvent,
  act,
  callApi,
  changesOnForm,
  changesTo,
  type Html,
  html,
  icon,
  notice,
  openForm,
  readFields,
  render,
  showToast,
  statusCard,
} from '../../kit/index.ts'
import { addMembers } from '../../shell/modules.ts'
import { withRight } from '../../shell/session.ts'
import { drawLoaded } from '../settings/loading.ts'
import { sendPageForm } from '../settings/pageForm.ts'
import { runConnectionTest, testBox } from './connection.ts'
import { ensureEgypt, ONLY_EGYPT } from './egypt.ts'
import { type EtaFormPlace, etaForm } from './form.ts'

type Entered = Record<string, string | boolean>

const DIALOG = etaForm({ host: 'eta' })
const TAB = etaForm({ host: 'app-eta', withSerial: true, trims: true })

const NOTE =
  'ربط النظام مع بوابة مصلحة الضرائب المصرية (ETA API v1.0). يتم تشفير وتخزين بيانات الاعتماد بشكل آمن، مع دعم بيئة الاختبار التجريبية والبيئة الفعلية والتوقيع الإلكتروني (eSeal).'
const SAVED = 'تم حفظ إعدادات منظومة الفاتورة الإلكترونية بنجاح.'
const SAVE = { label: 'حفظ الإعدادات', busy: 'جاري الحفظ...' }

const load = () => callApi<EtaSettings>('GET', 'tenant/eta/settings')
/** `asRead` contains all settings, because the form overwrites all of them. */
const save = (asRead: EtaSettings, settings: Entered, { isUnchanged }: { isUnchanged?: true }) =>
  callApi<EtaSettings>('PUT', 'tenant/eta/settings', { ...settings, isUnchanged, asRead })

async function openEtaSettingsModal(): Promise<void> {
  if (!ensureEgypt()) return
  const answer = await load()
  if (!answer.ok) return showToast(answer.message || 'تعذر تحميل إعدادات منظومة الضرائب.', 'error')
  await openForm<Entered, EtaSettings>({
    title: 'إعدادات منظومة الفاتورة الإلكترونية (مصلحة الضرائب المصرية)',
    icon: 'settings',
    size: 'modal-lg',
    body: html`${notice('info', 'lock', html`${NOTE}`)}${DIALOG.fields(answer.data)}${tester('eta')}`,
    submit: SAVE,
    onSubmit: (values, drawn) => save(answer.data, DIALOG.payload(values), changesTo({}, drawn, values)),
    done: SAVED,
  })
}

const tester = (host: EtaFormPlace['host']): Html =>
  html`<div><button type="button" class="btn" id="${host}-test-btn" ${act('click', testFrom, host)}
    >${icon('check')}فحص الاتصال بالضرائب (Test Connection)</button></div>${testBox(`${host}-test-box`)}`

async function testFrom(host: EtaFormPlace['host']): Promise<void> {
  const button = document.getElementById(`${host}-test-btn`)
  const box = document.getElementById(`${host}-test-box`)
  if (button instanceof HTMLButtonElement && box) await runConnectionTest(button, box)
}

/** Draws the settings into a part of another screen. The result of a test stays when they are redrawn. */
async function renderEtaSettings(place: HTMLElement): Promise<void> {
  if (!isEgyptCompany()) return render(place, statusCard({ state: 'empty', title: ONLY_EGYPT }))
  const outcome = () => place.querySelector('#app-eta-test-box')
  const before = outcome()
  await drawLoaded<{ settings: EtaSettings }>(place, {
    wait: 'جاري التحميل...',
    paths: { settings: 'eta/settings' },
    draw: ({ settings }) => tab(settings),
  })
  if (before) outcome()?.replaceWith(before)
}

/** The settings shown on the tab. */
let shown: EtaSettings

function tab(settings: EtaSettings): Html {
  shown = settings
  return html`<form class="card" id="app-eta-form" novalidate ${act('submit', saveEtaCompanySettings)}
    ><div class="card-body eta-settings">
      ${notice('info', 'lock', html`${NOTE}`)}
      ${TAB.fields(settings)}
      ${tester('app-eta')}
      <div><button type="submit" class="btn btn-primary">${SAVE.label}</button></div>
    </div></form>`
}

async function saveEtaCompanySettings({ currentTarget: form }: ActEvent<'submit'>): Promise<void> {
  const read = (shown: Element) => TAB.payload(readFields<Entered>(shown))
  const saved = await sendPageForm(form, () =>
    save(shown, read(form), changesOnForm(shown, form as HTMLFormElement, read)),
  )
  if (!saved) return
  shown = saved.data
  showToast(SAVED, 'success')
}

export const members = addMembers(
  withRight('settings.company.edit', {
    openEtaSettingsModal,
    testEtaConnection: () => testFrom('eta'),
    renderEtaSettings,
    saveEtaCompanySettings,
    testCompanyEtaConnection: () => testFrom('app-eta'),
  }),
)
