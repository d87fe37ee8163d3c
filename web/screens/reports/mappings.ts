/** Table that assigns accounts to lines of the statements. */
import { FINANCIAL_SECTIONS, UNCLASSIFIED } from '../../../core/statements.ts'
import { normalizeArabic } from '../../../core/text.ts'
import type { AccountMapping, AccountMappingListEntry } from '../../../src/reports/types.ts'
import { badge, EXPORT_TOOL, toolButton } from '../../frame/index.ts'
import {
  act,
  callApi,
  callMember,
  callOnClick,
  changesTo,
  failureCard,
  type Html,
  html,
  icon,
  inputField,
  latest,
  loadingCard,
  openForm,
  render,
  renderTable,
  selectField,
  selectOptions,
  showToast,
} from '../../kit/index.ts'
import { erpModules } from '../../shell/modules.ts'
import { hasPermission } from '../../shell/session.ts'

declare module '../../kit/act.ts' {
  interface ErpModules {
    _accountMappings?: AccountMappingListEntry[] | null
  }
}

const STATEMENTS = [
  { id: 'BALANCE_SHEET', name: 'الميزانية العمومية' },
  { id: 'INCOME_STATEMENT', name: 'قائمة الدخل' },
]
const NATURES = [
  { id: 'DEBIT', name: 'مدين' },
  { id: 'CREDIT', name: 'دائن' },
]
const SECTION_ROWS = FINANCIAL_SECTIONS.map(({ key, label }) => ({ id: key, name: label }))

export const sectionName = (key: string): string =>
  FINANCIAL_SECTIONS.find((section) => section.key === (key || UNCLASSIFIED))?.label ?? key

export const statementName = (statement: string): string =>
  statement === 'INCOME_STATEMENT' ? 'قائمة الدخل' : 'الميزانية العمومية'

export const natureName = (nature: string): string => NATURES.find(({ id }) => id === nature)?.name ?? nature

export async function renderAccountMappingsTab(view: HTMLElement): Promise<void> {
  const isLatest = latest(view)
  if (!view.querySelector('#map-search'))
    render(view, loadingCard('جاري تحميل وتدقيق تصنيفات الحسابات في القوائم المالية...'))
  const answer = await callApi<AccountMappingListEntry[]>('GET', 'tenant/reports/account-mappings')
  if (!isLatest() || !view.isConnected) return
  if (!answer.ok)
    return render(
      view,
      failureCard(answer, callOnClick('switchReportTab', 'mappings'), 'خطأ في تحميل خريطة الحسابات:'),
    )
  erpModules._accountMappings = answer.data
  // The frame is drawn only once, so that a search is kept.
  if (!view.querySelector('#map-search')) drawFrame(view)
  const open = answer.data.filter(({ needs_review }) => needs_review).length
  render(
    view.querySelector('#map-review') as Element,
    open > 0
      ? badge(`يوجد ${open} حسابات تحتاج مراجعة وتصنيف`, 'danger')
      : badge(`كافة الحسابات (${answer.data.length}) مصنفة ومعتمدة محاسبياً`, 'success'),
  )
  filterAccountMappingsTable()
}

function drawFrame(view: HTMLElement): void {
  const choice = (id: string, label: string, rows: typeof STATEMENTS, all: string) =>
    html`<select class="input" id="${id}" aria-label="${label}" ${act('change', filterAccountMappingsTable)}>${selectOptions(rows, { stored: '', none: all })}</select>`
  render(
    view,
    html`<section class="card"><div class="toolbar">
        <h3 class="card-title">خريطة تصنيف الحسابات بالقوائم المالية المعتمدة (Financial Mapping Engine)</h3><span class="toolbar-gap"></span>
        <span id="map-review"></span>
        ${toolButton({ ...EXPORT_TOOL, tooltip: 'تصدير الخريطة' }, callOnClick('exportFinancialReportToExcel', 'mappings'))}</div>
        <p class="card-body text-soft">يتم احتساب قوائم الدخل والميزانية آلياً بناءً على هذه التعيينات دون أي افتراضات صلبة على الأكواد.</p></section>
      <section class="card list"><div class="toolbar">
          <input type="search" class="input" id="map-search" autocomplete="off" aria-label="بحث" placeholder="بحث بكود أو اسم الحساب أو البند التوجيهي..." ${act('input', filterAccountMappingsTable)}>
          ${choice('map-section', 'القسم', SECTION_ROWS, 'قائمة القسم: كافة الأقسام (الكل)')}
          ${choice('map-statement', 'القائمة', STATEMENTS, 'كافة القوائم')}
          ${choice('map-nature', 'طبيعة الحساب', NATURES, 'طبيعة الحساب')}
          <button type="button" class="btn btn-quiet" ${act('click', resetAccountMappingsFilter)}>إعادة ضبط</button>
          <span class="toolbar-gap"></span><span id="map-count" role="status"></span></div>
        <div class="table-wrap" id="map-rows"></div></section>`,
  )
}

const entered = (id: string): string => (document.getElementById(id) as HTMLInputElement | null)?.value ?? ''

function filterAccountMappingsTable(): void {
  const place = document.getElementById('map-rows')
  const all = erpModules._accountMappings
  if (!place || !all) return
  const wanted = normalizeArabic(entered('map-search'))
  const section = entered('map-section')
  const statement = entered('map-statement')
  const nature = entered('map-nature')
  const rows = all.filter(
    (row) =>
      (!section || row.section === section) &&
      (!statement || row.statement === statement) &&
      (!nature || row.normal_balance === nature) &&
      [
        row.account_code,
        row.account_name_ar,
        row.account_name_en,
        row.line_item,
        sectionName(row.section),
      ].some((text) => normalizeArabic(text).includes(wanted)),
  )
  const count = document.getElementById('map-count')
  if (count) count.textContent = `عرض ${rows.length} من أصل ${all.length} حساب`
  const nothing = html`<p class="status-text">لا توجد حسابات تطابق خيارات التصفية والبحث المحددة.</p>`
  if (rows.length === 0) render(place, nothing)
  else
    renderTable(place, {
      rows,
      drawRow: mappingRow,
      drawTable: (
        first,
      ) => html`<table class="table"><thead><tr><th>كود الحساب</th><th>اسم الحساب</th><th>النوع العام</th><th>القائمة المالية</th
      ><th>القسم بالقائمة</th><th>البند التوجيهي</th><th>طبيعة الحساب</th><th>حساب عكسي</th><th class="table-actions">إجراءات</th></tr></thead>
      <tbody>${first.map(mappingRow)}</tbody></table>`,
    })
}

function resetAccountMappingsFilter(): void {
  for (const id of ['map-search', 'map-section', 'map-statement', 'map-nature'])
    (document.getElementById(id) as HTMLInputElement).value = ''
  filterAccountMappingsTable()
}

const mappingRow = (row: AccountMappingListEntry): Html => html`<tr class="${row.needs_review && 'today'}">
  <td class="code">${row.account_code}</td><td>${row.account_name_ar} ${row.needs_review && badge('يحتاج مراجعة', 'danger')}</td>
  <td>${badge(row.account_type, 'info')}</td><td>${statementName(row.statement)}</td><td>${sectionName(row.section)}</td><td>${row.line_item}</td>
  <td>${badge(natureName(row.normal_balance), row.normal_balance === 'DEBIT' ? 'info' : 'success')}</td>
  <td class="${row.is_contra && 'strong text-danger'}">${row.is_contra ? 'نعم' : 'لا'}</td>
  <td class="table-actions">${
    hasPermission('accounting.account.edit') &&
    html`<button type="button" class="btn btn-sm btn-quiet" ${act('click', openEditAccountMappingModal, row.account_id)}>${icon('edit')}تعديل</button>`
  }</td></tr>`

interface Fields {
  statement: string
  section: string
  line_item: string
  normal_balance: string
  is_contra: boolean
}

async function openEditAccountMappingModal(accountId: string): Promise<void> {
  const row = erpModules._accountMappings?.find(({ account_id }) => account_id === accountId)
  if (!row) return showToast('تعذر العثور على سجل تعيين الحساب.', 'error')
  const select = (id: keyof Fields, label: string, rows: typeof STATEMENTS, stored: string) =>
    selectField({ id, label, options: selectOptions(rows, { stored }) })
  const saved = await openForm<Fields, AccountMapping>({
    title: 'تعديل تصنيف الحساب في القوائم المالية',
    icon: 'edit',
    note: `[${row.account_code}] ${row.account_name_ar}`,
    body: html`${select('statement', 'القائمة المالية التابع لها:', STATEMENTS, row.statement)}
      ${select('section', 'القسم التوجيهي بالقائمة (قائمة القسم):', SECTION_ROWS, row.section || UNCLASSIFIED)}
      ${inputField({ id: 'line_item', label: 'اسم البند في القائمة المالية:', required: true, value: row.line_item })}
      ${select('normal_balance', 'طبيعة الحساب (طبيعة الرصيد):', NATURES, row.normal_balance)}
      <label class="check"><input type="checkbox" name="is_contra" ${row.is_contra && html`checked`}>حساب عكسي</label>`,
    submit: { label: 'حفظ وتحديث الخريطة', busy: 'جاري الحفظ...' },
    // Saving an account that awaits review confirms its line, even without changes.
    onSubmit: (fields, drawn) =>
      callApi<AccountMapping>(
        'PUT',
        `tenant/reports/account-mappings/${accountId}`,
        row.needs_review ? fields : changesTo({}, drawn, fields),
      ),
    done: 'تم تحديث تصنيف الحساب في القوائم المالية بنجاح.',
  })
  if (saved) await callMember('switchReportTab', 'mappings')
}
