/** The primary administrator's settings, in four tabs that are drawn from one response. */
import type { SuperAdminSettingsPayload } from '../../../src/backoffice/settings/payload.ts'
import { badge } from '../../frame/lists/wording.ts'
import {
  act,
  failureCard,
  type Html,
  html,
  type IconName,
  icon,
  latest,
  render,
  statusCard,
} from '../../kit/index.ts'
import { currentView, refreshScreen, saApi } from '../frame/index.ts'
import { renderAccountTab } from './account.ts'
import { renderDashboardTab } from './dashboard.ts'
import { initClientInactivityTracker } from './inactivity.ts'
import { renderSecurityTab } from './security.ts'
import { _saSettingsState } from './state.ts'
import { renderSystemTab } from './system.ts'

interface Tab {
  icon: IconName
  label: string
  draw(data: SuperAdminSettingsPayload): Html
}

const ACCOUNT: Tab = { icon: 'user', label: 'إعدادات الحساب', draw: renderAccountTab }

const TABS: Readonly<Record<string, Tab>> = {
  account: ACCOUNT,
  security: { icon: 'shield', label: 'إعدادات الأمان والجلسات', draw: renderSecurityTab },
  dashboard: { icon: 'dashboard', label: 'إعدادات لوحة التحكم', draw: renderDashboardTab },
  system: { icon: 'database', label: 'إعدادات النظام والنسخ الاحتياطي', draw: renderSystemTab },
}

export async function renderSettings(view: HTMLElement): Promise<void> {
  const isLatest = latest(view)
  const answer = await saApi<SuperAdminSettingsPayload>('GET', 'settings', undefined, {
    fallback: 'فشل تحميل بيانات الإعدادات.',
  })
  if (!isLatest()) return
  if (answer.ok) {
    _saSettingsState.data = answer.data
    initClientInactivityTracker()
    drawSettingsUI(view, answer.data)
  } else if (answer.status === 403) render(view, onlyForPrimary())
  else render(view, failureCard(answer, act('click', refreshScreen), 'خطأ في تحميل الإعدادات'))
}

const onlyForPrimary = (): Html =>
  statusCard({
    state: 'refused',
    title: 'عذراً، صلاحية الوصول محظورة',
    text: 'إعدادات وأمان المنظومة مقتصرة حصرياً على المسؤول العام الرئيسي للمنصة (Primary Super Admin) لمنع أي تلاعب أمني بحسابات الإدارة المركزية.',
    actions: html`<a class="btn" href="#/overview">العودة إلى نظرة عامة</a>`,
  })

function drawSettingsUI(view: Element, data: SuperAdminSettingsPayload): void {
  const { activeTab } = _saSettingsState
  render(
    view,
    html`<div class="screen">
      <header class="screen-header">
        <div class="screen-title"><h2>إعدادات المنظومة وأمان حساب المسؤول العام</h2>
          <p class="cell-note">إدارة بيانات الحساب الرئيسي، أمان الجلسات، التشفير وكلمات المرور، التفضيلات ومؤشرات النظام المركزية.</p></div>
        ${badge('وصول مؤمّن — مستوى المسؤول الرئيسي', 'success')}
      </header>
      <div class="tabs" role="tablist">${Object.entries(TABS).map(
        ([name, { icon: iconName, label }]) =>
          html`<button type="button" class="tab" role="tab" aria-selected="${String(name === activeTab)}"
            ${act('click', switchSettingsTab, name)}><span class="signed">${icon(iconName)}${label}</span></button>`,
      )}</div>
      <div class="settings-tab" role="tabpanel">${(TABS[activeTab] ?? ACCOUNT).draw(data)}</div>
    </div>`,
  )
}

function switchSettingsTab(name: string): void {
  _saSettingsState.activeTab = name
  const view = currentView()
  const { data } = _saSettingsState
  if (view && data) drawSettingsUI(view, data)
}
