/** The file of an employee, on screen and in print. */
import { numberOrZero } from '../../../../core/numbers.ts'
import { safeFileName } from '../../../../core/text.ts'
import type { Employee } from '../../../../src/hr/employees/employees.ts'
import { moneyText, openReportPreview } from '../../../engines/index.ts'
import { badge, callButton, figureCard } from '../../../frame/index.ts'
import {
  a4Document,
  bidi,
  callApi,
  cancelButton,
  companyBlock,
  type Html,
  html,
  modalHeader,
  openModal,
  type PrintedCompany,
  showToast,
  signatureRow,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { withRight } from '../../../shell/session.ts'
import { balanceClass, departmentOf, fullNameOf, isActive, jobOf } from '../lists.ts'
import { employmentText } from './choices.ts'

const managerOf = ({ manager_name, manager_code }: Employee) =>
  manager_name ? `${manager_name} (${manager_code})` : '-'

async function openViewEmployeeModal(id: string): Promise<void> {
  const answer = await callApi<Employee>('GET', `tenant/employees/${id}`)
  if (!answer.ok || !answer.data)
    return showToast((!answer.ok && answer.message) || 'تعذر تحميل بيانات الموظف', 'error')
  const employee = answer.data
  const name = fullNameOf(employee)
  void openModal(
    html`${modalHeader({ title: name, icon: 'user', note: employee.name_en ?? undefined })}
      <div class="modal-body">
        <div class="figures figures-row invoice-figures">
          ${figureCard('كود الموظف', employee.code || '-')}
          ${figureCard('الحساب المالي (تحت 235)', employee.account_code || 'غير مربوط')}
          ${figureCard('الراتب الأساسي', moneyText(employee.basic_salary))}
          ${figureCard('رصيد الحساب المالي', moneyText(numberOrZero(employee.account_balance)), '', balanceClass(employee.account_balance))}
        </div>
        <section class="card"><h3 class="card-title">التفاصيل الشخصية والإدارية</h3>${details(employee)}</section>
        ${
          employee.status === 'TERMINATED' &&
          html`<section class="card"><b>بيانات إنهاء الخدمة:</b> تاريخ الإنهاء: ${employee.termination_date || '-'} — السبب: ${employee.termination_reason || '-'}</section>`
        }
        ${employee.notes && html`<section class="card"><b>ملاحظات إضافية:</b><p class="keep-lines">${employee.notes}</p></section>`}
      </div>
      <footer class="modal-footer">
        ${cancelButton('إغلاق')}
        ${callButton({ text: 'طباعة البطاقة التعريفية (PDF)', icon: 'print', call: 'printEmployeeDossier', args: [id] })}
        ${callButton({
          text: 'حركة الحساب في الأستاذ العام',
          icon: 'reports',
          call: 'openPartnerAccountActivityModal',
          args: ['EMPLOYEE', id, employee.account_id ?? '', name],
        })}
        ${callButton({ text: 'تعديل البيانات', icon: 'edit', call: 'openEditEmployeeModal', args: [id], isMain: true })}
      </footer>`,
    'modal-lg',
  )
}

const contractText = ({ contract_start_date: start, contract_end_date: end }: Employee): string =>
  `${start || '-'} إلى ${end || 'مستمر'}`

function details(employee: Employee): Html {
  const facts: Record<string, string | Html> = {
    'الرقم القومي / الهوية': employee.national_id || '-',
    'القسم الإداري': departmentOf(employee),
    'المسمى الوظيفي': jobOf(employee),
    'المدير المباشر': managerOf(employee),
    'موقع / مقر العمل': employee.work_location || '-',
    'نوع التوظيف والعقد': `${employmentText(employee.employment_type)} — ${employee.contract_type || 'محدد المدة'}`,
    'تاريخ التعيين': employee.hire_date || '-',
    'فترة العقد': contractText(employee),
    'رقم الهاتف': employee.phone || '-',
    'البريد الإلكتروني': employee.email || '-',
    'العنوان السكني': employee.address || '-',
    'الحالة التشغيلية والوظيفية': html`${badge(isActive(employee) ? 'نشط' : 'معطل', isActive(employee) ? 'success' : 'danger')} ${badge(employee.status || 'ACTIVE', 'quiet')}`,
  }
  return html`<dl class="facts">${Object.entries(facts).map(
    ([label, value]) =>
      html`<div><dt>${label}</dt><dd><bdi>${typeof value === 'string' ? bidi(value) : value}</bdi></dd></div>`,
  )}</dl>`
}

interface Dossier {
  employee: Employee
  company: PrintedCompany | null
  generatedAt?: string
}

async function printEmployeeDossier(id: string): Promise<void> {
  showToast('جاري تحضير ملف وبيانات الموظف للطباعة...', 'info')
  const answer = await callApi<Dossier>('GET', `tenant/employees/${id}/print`)
  if (!answer.ok || !answer.data)
    return showToast((!answer.ok && answer.message) || 'تعذر استخراج بيانات الطباعة للموظف', 'error')
  const { employee } = answer.data
  const { code } = employee
  const file = `ملف_الموظف_${safeFileName(code)}.pdf`
  await openReportPreview(dossierPaper(answer.data), file, `ملف الموظف — ${fullNameOf(employee)} (${code})`)
}

function dossierPaper({ employee, company, generatedAt }: Dossier): string {
  const name = fullNameOf(employee)
  const issued = new Date(generatedAt ?? Date.now()).toLocaleDateString('ar-EG', {
    day: 'numeric',
    month: 'long',
    year: 'numeric',
  })
  return a4Document({
    title: `ملف الموظف — ${name} (${employee.code})`,
    css: CSS,
    body: html`<header class="print-header">${companyBlock(company)}
        <div class="dossier-box"><b>ملف وبيانات الموظف</b><div><bdi>${employee.code}</bdi></div><div>تاريخ الإصدار: ${issued}</div></div></header>
      <h1 class="dossier-title">بطاقة موظف وبيان الحالة الوظيفية والمالية<small>Employee Identification Dossier & Employment Statement</small></h1>
      ${sheet('1. بيانات الهوية والشخصية', {
        'الاسم الكامل:': name,
        'الاسم بالإنجليزية:': employee.name_en || '-',
        'الرقم القومي / الهوية:': employee.national_id || '-',
        'رقم الهاتف:': employee.phone || '-',
        'البريد الإلكتروني:': employee.email || '-',
        'العنوان السكني:': employee.address || '-',
      })}
      ${sheet('2. بيانات التسكين الإداري والوظيفة', {
        'القسم الإداري:': departmentOf(employee),
        'المسمى الوظيفي:': jobOf(employee),
        'المدير المباشر:': managerOf(employee),
        'مقر العمل:': employee.work_location || 'المقر الرئيسي',
        'نوع التوظيف:': employmentText(employee.employment_type),
        'نوع العقد:': employee.contract_type || 'محدد المدة',
        'تاريخ التعيين:': employee.hire_date || '-',
        'مدة العقد:': contractText(employee),
        'الحالة الوظيفية:': html`${employee.status || 'ACTIVE'} ${
          isActive(employee)
            ? html`<span class="text-success">(نشط)</span>`
            : html`<span class="text-danger">(حساب معطل)</span>`
        }`,
        'إنهاء الخدمة:': employee.termination_date
          ? `${employee.termination_date} (${employee.termination_reason || '-'})`
          : '-',
      })}
      ${sheet('3. الحساب المالي المعتمد في شجرة الحسابات والراتب', {
        'الحساب الفرعي (235):': employee.account_code || '-',
        'اسم الحساب بالأستاذ:': employee.account_name || name,
        'الراتب الأساسي المعتمد:': moneyText(employee.basic_salary),
        'رصيد الحساب المالي الحالي:': html`<b class="${balanceClass(employee.account_balance)}">${moneyText(employee.account_balance || 0)}</b>`,
      })}
      ${employee.notes && html`<p class="keep-lines"><b>ملاحظات إدارية:</b> ${employee.notes}</p>`}
      ${signatureRow(['توقيع الموظف بالعلم', 'إدارة الموارد البشرية', 'اعتماد الإدارة المالية / المدير العام'])}`,
  })
}

/** A section of the printed file, with two facts in each row. */
function sheet(title: string, facts: Record<string, string | Html>): Html {
  const pairs = Object.entries(facts)
  const rows = pairs
    .filter((_, index) => index % 2 === 0)
    .map((_, index) => pairs.slice(2 * index, 2 * index + 2))
  return html`<h2>${title}</h2><table class="print-table dossier"><tbody>${rows.map(
    (row) =>
      html`<tr>${row.map(([label, value]) => html`<th>${label}</th><td><bdi>${typeof value === 'string' ? bidi(value) : value}</bdi></td>`)}</tr>`,
  )}</tbody></table>`
}

const CSS = `
.dossier-box { padding: 8px 12px; border: 1px solid #111827; border-radius: 6px; }
.dossier-title { text-align: center; font-size: 15px; }
.dossier-title small { display: block; font-weight: 400; }
h2 { margin: 12px 0 4px; font-size: 12px; }
.dossier { table-layout: fixed; }
.dossier th { width: 18%; background: #f3f4f6; border-bottom: 1px solid #e5e7eb; }
.keep-lines { white-space: pre-line; }
`

export const members = addMembers(
  withRight('hr.employee.view', { openViewEmployeeModal }),
  withRight('hr.employee.print', { printEmployeeDossier }),
)
