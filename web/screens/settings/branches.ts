/** The lists of the company's branches and warehouses. */
import type { Branch } from '../../../src/company/branches.ts'
import type { WarehouseAnswer } from '../../../src/stock/warehouses/warehouses.ts'
import { badge } from '../../frame/index.ts'
import { act, callApi, type Html, html, icon, inputField, openForm, statusCard } from '../../kit/index.ts'
import { addMembers } from '../../shell/modules.ts'
import { drawLoaded } from './loading.ts'

interface Loaded {
  branches: Branch[]
  warehouses: WarehouseAnswer[]
}

let shown: HTMLElement

function renderBranchesWarehousesView(view: HTMLElement): Promise<void> {
  shown = view
  return drawLoaded<Loaded>(view, {
    wait: 'جاري تحميل الفروع والمستودعات...',
    paths: { branches: 'branches', warehouses: 'warehouses' },
    draw: ({ branches, warehouses }) =>
      html`<div class="screen">${branchCard(branches)}${warehouseCard(warehouses)}</div>`,
  })
}

const branchCard = (branches: Branch[]): Html => html`<section class="card">
  <header class="card-header">
    <div class="card-title"><h2>فروع الشركة (${branches.length})</h2><p class="cell-note">إدارة الفروع والمقرات</p></div>
    <button type="button" class="btn btn-primary" ${act('click', openAddBranchModal)}>${icon('plus')}إضافة فرع</button>
  </header>
  ${tableOf(
    ['الكود', 'اسم الفرع', 'الموقع / العنوان', 'الهاتف', 'النوع'],
    branches.map(
      ({ code, name, address, phone, is_main }) => html`<tr>
        <td><span class="code">${code}</span></td><td class="strong">${name}</td><td>${address || '-'}</td>
        <td><span class="code">${phone || '-'}</span></td>
        <td>${is_main ? badge('المقر الرئيسي', 'info') : badge('فرع')}</td></tr>`,
    ),
    html`لا توجد فروع مسجلة حالياً.`,
  )}</section>`

const warehouseCard = (warehouses: WarehouseAnswer[]): Html => html`<section class="card">
  <header class="card-header"><div class="card-title">
    <h2>المستودعات ومراكز التخزين (${warehouses.length})</h2>
    <p class="cell-note">عرض المستودعات ومواقع التخزين المعتمدة (يتم إنشاء وإدارة المستودعات من قسم المخازن والمستودعات)</p>
  </div></header>
  ${tableOf(
    ['الكود', 'اسم المستودع', 'الفرع التابع له', 'الموقع / القسم', 'افتراضي'],
    warehouses.map(
      ({ code, name, branch_name, location, is_default }) => html`<tr>
        <td><span class="code">${code}</span></td><td class="strong">${name}</td><td>${branch_name || 'كافة الفروع / عام'}</td>
        <td>${location || '-'}</td><td>${is_default ? badge('افتراضي', 'success') : badge('مستودع فرعي')}</td></tr>`,
    ),
    statusCard({
      state: 'empty',
      title: 'لا توجد مستودعات مسجلة حالياً.',
      text: 'يمكنك إضافة وإدارة المستودعات ومراكز التخزين مباشرة من خلال قسم "المخازن والمستودعات".',
    }),
  )}</section>`

const tableOf = (headings: readonly string[], rows: readonly Html[], nothing: Html): Html =>
  html`<div class="table-wrap"><table class="table">
    <thead><tr>${headings.map((heading) => html`<th>${heading}</th>`)}</tr></thead>
    <tbody>${rows.length > 0 ? rows : html`<tr><td class="table-empty" colspan="${headings.length}">${nothing}</td></tr>`}</tbody>
  </table></div>`

type BranchFields = Record<'code' | 'name' | 'address' | 'phone', string>

async function openAddBranchModal(): Promise<void> {
  const hint = (text: string) => html`placeholder="${text}"`
  const added = await openForm<BranchFields, Branch>({
    title: 'إضافة فرع',
    icon: 'branches',
    body: html`<div class="form-grid">
      ${inputField({ id: 'code', label: 'الكود', required: true, more: hint('مثال: BR-03') })}
      ${inputField({ id: 'name', label: 'اسم الفرع', required: true, more: hint('مثال: فرع المنصورة الإقليمي') })}
      ${inputField({ id: 'address', label: 'الموقع / العنوان', more: hint('مثال: المنصورة، الدقهلية') })}
      ${inputField({ id: 'phone', label: 'الهاتف', type: 'phone', more: hint('+20 50 ...') })}
    </div>`,
    submit: { label: 'إضافة فرع', busy: 'جاري الحفظ...' },
    onSubmit: ({ code, name, address, phone }) =>
      callApi<Branch>('POST', 'tenant/branches', {
        code: code.trim(),
        name: name.trim(),
        address: address.trim(),
        phone: phone.trim(),
      }),
    done: 'تمت إضافة الفرع بنجاح.',
  })
  if (added) await renderBranchesWarehousesView(shown)
}

export const members = addMembers({ renderBranchesWarehousesView, openAddBranchModal })
