/** Dialog in which users choose and order the widgets of their dashboard. */

import { numberOrZero } from '../../../core/numbers.ts'
import type { ArrangedWidget, DashboardPayload } from '../../../src/dashboard/dashboard.ts'
import { refreshActiveModule } from '../../frame/index.ts'
import {
  type ActEvent,
  act,
  askToConfirm,
  callApi,
  changesTo,
  type Heading,
  type Html,
  html,
  lineInput,
  loadingCard,
  modalHeader,
  openForm,
  openModal,
  render,
  showToast,
  statusCard,
  submitDialog,
} from '../../kit/index.ts'
import { addMembers } from '../../shell/modules.ts'
import { iconForEmoji } from './emojiIcons.ts'

const PATH = 'tenant/dashboard/preferences'

const HEADING: Heading = {
  title: 'تخصيص مؤشرات لوحة التحكم',
  icon: 'settings',
  note: 'تحكم في المؤشرات المعروضة وترتيبها وفقاً لصلاحيات حسابك المعتمدة.',
}

const CATEGORIES: Record<ArrangedWidget['category'], string> = {
  sales: 'المبيعات والعملاء',
  inventory: 'المخزون والمستودعات',
  accounting: 'المالية والمحاسبة',
  manufacturing: 'التصنيع والإنتاج',
}

export async function openCustomizeDashboardModal(): Promise<void> {
  void openModal(
    html`${modalHeader(HEADING)}<div class="modal-body" id="customize-dashboard-content"
      >${loadingCard('جاري تحميل قائمة المؤشرات المصرحة لك...')}</div>`,
    'modal-md',
  )
  const content = document.getElementById('customize-dashboard-content') as HTMLElement
  const answer = await callApi<DashboardPayload>('GET', 'tenant/dashboard')
  if (!content.isConnected) return
  if (!answer.ok)
    return render(
      content,
      statusCard({ state: 'failed', title: `فشل تحميل قائمة المؤشرات: ${answer.message}` }),
    )
  const { allAuthorizedWidgets: widgets } = answer.data
  if (widgets.length === 0)
    return render(
      content,
      statusCard({ state: 'empty', title: 'لا توجد مؤشرات إضافية مصرحة لحسابك للتخصيص.' }),
    )
  await arrange(widgets)
}

async function arrange(widgets: readonly ArrangedWidget[]): Promise<void> {
  const preferencesIn = (fields: Record<string, string | boolean>) => ({
    preferences: widgets.map(({ id }) => ({
      widget_id: id,
      is_visible: fields[visibleField(id)] ? 1 : 0,
      sort_order: Math.trunc(numberOrZero(fields[orderField(id)])),
    })),
  })
  const saved = await openForm<Record<string, string | boolean>, unknown>({
    ...HEADING,
    body: html`<div class="widget-choices">${widgets.map(choice)}</div>
      <p><button type="button" class="btn btn-quiet" ${act('click', handleResetDashboardPreferences)}
        >استعادة الترتيب الافتراضي ↺</button></p>`,
    submit: { label: 'حفظ التفضيلات ✓', busy: 'جاري الحفظ...' },
    onSubmit: (fields, drawn) =>
      callApi('PUT', PATH, changesTo({}, preferencesIn(drawn), preferencesIn(fields))),
    done: 'تم حفظ تفضيلات لوحة التحكم بنجاح.',
  })
  if (saved) await refreshActiveModule()
}

const visibleField = (widgetId: string): string => `pref-vis-${widgetId}`
const orderField = (widgetId: string): string => `pref-order-${widgetId}`

function choice({ id, icon: emoji, titleAr, category, isVisible, sortOrder }: ArrangedWidget): Html {
  const visible = visibleField(id)
  const order = orderField(id)
  return html`<div class="widget-choice">
    <label for="${visible}"><input type="checkbox" id="${visible}" name="${visible}" data-widget-id="${id}"
      ${isVisible && html`checked`}>${iconForEmoji(emoji, 'reports')}<strong>${titleAr}</strong></label>
    <span class="badge">${CATEGORIES[category]}</span>
    <label class="inline-field" for="${order}">الترتيب:
      ${lineInput({ name: order, label: `الترتيب: ${titleAr}`, type: 'amount', value: sortOrder, more: html`id="${order}"` })}</label>
  </div>`
}

const RESET_QUESTION = 'هل أنت متأكد من رغبتك في استعادة الترتيب الافتراضي لمؤشرات لوحة التحكم؟'

async function handleResetDashboardPreferences({ currentTarget }: ActEvent<'click'>): Promise<void> {
  if (!(await askToConfirm(RESET_QUESTION))) return
  const reset = await submitDialog(currentTarget as HTMLButtonElement, 'جارٍ الاستعادة...', () =>
    callApi('DELETE', PATH),
  )
  if (!reset) return
  showToast('تمت استعادة الترتيب الافتراضي بنجاح.', 'success')
  await refreshActiveModule()
}

export const members = addMembers({ openCustomizeDashboardModal })
