/** The audit log of the back office. */
import { translateAction, translateModule } from '../../../core/audit/vocabulary.ts'
import { arabicNumber } from '../../../core/audit/wording.ts'
import type { AuditLogPage } from '../../../src/backoffice/audit/log.ts'
import { getDeviceTimezone } from '../../engines/time.ts'
import {
  type ActEvent,
  act,
  type Choice,
  type Failure,
  type Html,
  html,
  icon,
  latest,
  render,
  selectOptions,
  statusCard,
} from '../../kit/index.ts'
import {
  figureCards,
  forceAdminLoginScreen,
  leaveMissingPage,
  loadAll,
  openPage,
  refreshScreen,
  renderParts,
  saApi,
} from '../frame/index.ts'
import { openResetAuditLogsModal } from './reset.ts'
import { _saAuditState, type AuditFilters, auditQuery, setFilters } from './state.ts'
import { logPart } from './table.ts'

export async function renderAudit(view: HTMLElement): Promise<void> {
  const isLatest = latest(view)
  const [log, companies] = await Promise.all([
    saApi<AuditLogPage>('GET', `audit-logs?${auditQuery()}`),
    _saAuditState.companies.length === 0 ? loadAll<{ id: string; name: string }>('companies') : undefined,
  ])
  if (!isLatest()) return
  if (!log.ok) return render(view, refusal(log))

  if (companies?.ok) _saAuditState.companies = companies.data
  _saAuditState.totalLogs = log.data.stats.totalLogs
  if (leaveMissingPage(_saAuditState, log.data.pagination)) return renderAudit(view)
  renderParts(view, screen, {
    figures: figures(log.data),
    tab: tab(log.data),
    menus: menus(log.data),
    log: logPart(log.data, { openPage: changeAuditPage, setLimit, clearFilters }),
  })
}

const MESSAGES: Readonly<Record<number, string>> = {
  0: 'تعذر الاتصال بخادم المنصة المركزي. يرجى التأكد من تشغيل الخادم واتصال الشبكة وإعادة المحاولة.',
  401: 'انتهت صلاحية جلسة الإدارة المركزية. يرجى تسجيل الدخول مجدداً لمتابعة استعراض السجلات.',
  403: 'ليس لديك الصلاحية الكافية للوصول إلى سجلات التدقيق المركزية.',
}

/** An administrator without the right to the log can sign in with another account. */
function refusal({ status, message }: Failure): Html {
  const other = status < 400 ? message : `تعذر تحميل سجلات التدقيق من الخادم (رمز الخطأ: ${status}).`
  return statusCard({
    state: 'failed',
    title: 'تعذر تحميل سجلات التدقيق والعمليات',
    text: MESSAGES[status] ?? other,
    actions: html`<button type="button" class="btn btn-primary" ${act('click', refreshScreen)}>${icon('refresh')}إعادة المحاولة</button>
      <button type="button" class="btn" ${act('click', forceAdminLoginScreen)}>${icon('lock')}تسجيل الدخول كمسؤول</button>`,
  })
}

const screen = (): Html => html`<div class="screen">
  <div data-part="figures"></div>
  <div class="audit-head">
    <p class="text-soft signed">${icon('calendar')}<span>نطاق العرض الزمني: <strong>التوقيت المحلي لجهازك</strong> (<bdi>${getDeviceTimezone()}</bdi>)</span></p>
    <p class="text-soft signed toolbar-gap">${icon('lock')}تُحفظ كافة العمليات بتوقيت UTC القياسي الموحد وتُعرض بالنطاق المحلي للجهاز العارض</p>
  </div>
  <section class="card">
    <header class="card-header audit-title">
      <div class="card-title"><h2>سجل الرقابة وتتبع التغييرات الإدارية</h2>
        <p class="cell-note">سجل رقمي مؤمن مشفر يوثق كافة الأنشطة والتعديلات عبر مختلف وحدات المنظومة.</p></div>
      <div data-part="tab"></div>
      <button type="button" class="btn btn-sm text-danger" ${act('click', openResetAuditLogsModal)}>${icon('warning')}إعادة ضبط السجل المركزي</button>
    </header>
    <div class="toolbar audit-filters">
      <form role="search" ${act('submit', search)}>
        <input type="search" class="input" name="search" value="${_saAuditState.search}" aria-label="بحث" autocomplete="off"
          placeholder="ابحث بالمستخدم، المنشأة، نوع العملية، عنوان IP، أو المعرف...">
        <button type="submit" class="btn btn-primary" title="تطبيق البحث والتصفية">${icon('search')}بحث</button>
      </form>
      <button type="button" class="btn" title="إعادة تعيين كافة الفلاتر" ${act('click', clearFilters)}>${icon('unfilter')}تفريغ</button>
      <button type="button" class="btn" title="تحديث السجلات" ${act('click', refreshScreen)}>${icon('refresh')}تحديث</button>
      <div class="audit-menus" data-part="menus"></div>
    </div>
    <div data-part="log"></div>
  </section>
</div>`

function figures({ stats: { totalLogs, superAdminLogs, authLogs, failedLogs } }: AuditLogPage): Html {
  return figureCards([
    {
      label: 'إجمالي العمليات المسجلة',
      icon: 'history',
      value: arabicNumber(totalLogs),
      note: 'سجلات غير قابلة للتعديل أو الحذف',
    },
    {
      label: 'عمليات الإدارة المركزية',
      icon: 'shield',
      value: arabicNumber(superAdminLogs),
      note: 'إجراءات مسؤولي المنصة المركزية',
    },
    {
      label: 'عمليات المصادقة وتسجيل الدخول',
      icon: 'key',
      value: arabicNumber(authLogs),
      note: 'تسجيلات الدخول والجلسات النشطة',
    },
    {
      label: 'العمليات المرفوضة أو التحذيرية',
      icon: 'warning',
      value: html`<span class="text-${failedLogs > 0 ? 'danger' : 'soft'}">${arabicNumber(failedLogs)}</span>`,
      note: 'محاولات وصول أو عمليات فاشلة',
    },
  ])
}

/** The only tab. It leads back to the first page. */
const tab = ({ stats }: AuditLogPage): Html =>
  html`<button type="button" class="btn btn-sm btn-primary" ${act('click', changeAuditPage, 1)}>${icon('document')}سجل تدقيق المنصة المركزي والعمليات الإدارية (${String(stats.totalLogs)})</button>`

const DATES = [
  { id: 'today', name: 'اليوم فقط' },
  { id: '7days', name: 'آخر 7 أيام' },
  { id: '30days', name: 'آخر 30 يوماً' },
]

const OUTCOMES = [
  { id: 'SUCCESS', name: 'ناجح فقط' },
  { id: 'FAILED', name: 'مرفوض / فاشل' },
]

const menus = ({ availableModules, availableActions }: AuditLogPage): Html => html`
  ${menu('companyId', 'الشركة', 'كافة المنشآت والشركات (الكل)', [
    { id: 'unassigned', name: 'حسابات المنصة المركزية' },
    ..._saAuditState.companies,
  ])}
  ${menu(
    'module',
    'وحدة النظام',
    'كافة وحدات النظام (الكل)',
    availableModules.map(({ module, count }) => ({
      id: module,
      name: `${translateModule(module)} (${count})`,
    })),
    translateModule,
  )}
  ${menu(
    'action',
    'نوع العملية',
    'كافة أنواع العمليات (الكل)',
    availableActions.map(({ action }) => ({ id: action, name: translateAction(action) })),
    translateAction,
  )}
  ${menu('dateRange', 'الفترة', 'كافة الفترات', DATES)}
  ${menu('outcome', 'النتيجة', 'كافة النتائج', OUTCOMES)}`

function menu(
  filter: keyof AuditFilters,
  label: string,
  none: string,
  choices: readonly Choice[],
  nameOf: (code: string) => string = String,
): Html {
  const stored = _saAuditState[filter]
  const options = selectOptions(choices, { stored, none, storedName: nameOf(stored) })
  return html`<select class="input" aria-label="${label}" ${act('change', choose, filter)}>${options}</select>`
}

function choose(filter: keyof AuditFilters, { target }: ActEvent<'change'>): Promise<void> {
  setFilters({ [filter]: (target as HTMLSelectElement).value })
  return refreshScreen()
}

const searchBox = (form: ParentNode) => form.querySelector('[name=search]') as HTMLInputElement

function search({ currentTarget }: ActEvent<'submit'>): Promise<void> {
  setFilters({ search: searchBox(currentTarget).value.trim() })
  return refreshScreen()
}

function clearFilters(): Promise<void> {
  setFilters()
  searchBox(document).value = ''
  return refreshScreen()
}

const changeAuditPage = (page: number): Promise<void> => openPage(_saAuditState, page)

function setLimit({ target }: ActEvent<'change'>): Promise<void> {
  Object.assign(_saAuditState, { limit: Number((target as HTMLSelectElement).value), page: 1 })
  return refreshScreen()
}
