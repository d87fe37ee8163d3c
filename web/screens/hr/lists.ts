/** The lists of employees, departments and positions. */
import { numberOrZero } from '../../../core/numbers.ts'
import type { Employee } from '../../../src/hr/employees/employees.ts'
import type { Master } from '../../../src/hr/organisation/lists.ts'
import { badge, defineList, headerButton, type RowAction, type Tone } from '../../frame/index.ts'
import { callOnClick, hasMember, html, type MarkupArguments } from '../../kit/index.ts'
import { DEPARTMENT, type MasterKind, POSITION } from './organisation/kinds.ts'

/** Records of earlier versions may lack the field; they count as active. */
export const isActive = ({ is_active }: { is_active?: unknown }): boolean =>
  !(is_active === 0 || is_active === false || is_active === '0')

const stateOf = (row: { is_active?: unknown }): string => (isActive(row) ? 'نشط' : 'معطل')
const stateBadge = (row: { is_active?: unknown }) => badge(stateOf(row), isActive(row) ? 'success' : 'danger')

function masterActions(
  { calls }: MasterKind,
  one: string,
  { id, ...row }: Master,
  name: string,
): RowAction[] {
  const active = isActive(row)
  return [
    {
      text: 'تعديل',
      tooltip: `تعديل بيانات ${one}`,
      icon: 'edit',
      call: calls.edit,
      args: [id],
    },
    {
      text: active ? 'تعطيل' : 'تفعيل',
      tooltip: `${active ? 'تعطيل' : 'تفعيل'} ${one}`,
      call: calls.toggle,
      args: [id, active ? 1 : 0],
    },
    {
      text: 'حذف',
      tooltip: `حذف ${one}`,
      icon: 'delete',
      tone: 'danger',
      call: calls.remove,
      args: [id, name],
    },
  ]
}

defineList<Master>({
  name: 'departments',
  searchPlaceholder: 'ابحث باسم أو كود القسم الإداري أو المدير المسؤول...',
  searchConfig: { nameFields: ['name', 'manager_name', 'description'], codeFields: ['code'] },
  sortDefaultField: 'code',
  sortDefaultDir: 'asc',
  sortFields: {
    code: 'كود القسم',
    name: 'اسم القسم',
    manager_name: 'مدير القسم',
    positions_count: 'عدد الوظائف',
    employees_count: 'عدد الموظفين',
    is_active: 'الحالة',
  },
  printTitle: 'دليل الأقسام الإدارية والهيكل التنظيمي',
  printSubtitle: 'سجل الأقسام ومدراء الأقسام وإحصائيات القوى العاملة',
  outputRights: null,
  filenamePrefix: 'دليل_الأقسام',
  extraHeaderButtons: () => headerButton('إضافة قسم جديد', 'openAddDepartmentModal'),
  columns: [
    { key: 'code', label: 'كود القسم', type: 'code', look: 'strong' },
    { key: 'name', label: 'اسم القسم', look: 'strong' },
    {
      key: 'manager_name',
      label: 'المدير المسؤول',
      empty: '-',
      cell: ({ manager_name }) => manager_name || 'غير محدد',
    },
    {
      key: 'positions_count',
      label: { table: 'عدد الوظائف', print: 'الوظائف', workbook: 'عدد الوظائف' },
      type: 'quantity',
    },
    {
      key: 'employees_count',
      label: { table: 'إجمالي العاملين', print: 'الموظفون', workbook: 'عدد الموظفين' },
      type: 'quantity',
      total: true,
      isSameInAllYears: true,
    },
    { key: 'description', label: { table: 'الوصف', workbook: 'الوصف' }, empty: '-', look: 'text-soft' },
    { key: 'is_active', label: 'الحالة', value: stateOf, cell: stateBadge },
  ],
  actions: (row) => masterActions(DEPARTMENT, 'القسم', row, row.name ?? ''),
  nothingFound: 'لا توجد أقسام تطابق بحثك عن',
})

defineList<Master>({
  name: 'positions',
  searchPlaceholder: 'ابحث بالمسمى أو كود الوظيفة أو القسم...',
  searchConfig: { nameFields: ['title', 'department_name', 'description'], codeFields: ['code'] },
  sortDefaultField: 'code',
  sortDefaultDir: 'asc',
  sortFields: {
    code: 'كود الوظيفة',
    title: 'المسمى الوظيفي',
    department_name: 'القسم',
    employees_count: 'عدد الشاغلين',
    is_active: 'الحالة',
  },
  printTitle: 'دليل الوظائف والمسؤوليات',
  printSubtitle: 'سجل الوظائف وربطها بالأقسام الإدارية وإحصائيات الشاغلين',
  outputRights: null,
  filenamePrefix: 'دليل_الوظائف',
  extraHeaderButtons: () => headerButton('إضافة وظيفة جديدة', 'openAddPositionModal'),
  columns: [
    { key: 'code', label: 'كود الوظيفة', type: 'code', look: 'strong' },
    { key: 'title', label: 'المسمى الوظيفي', look: 'strong' },
    {
      key: 'department_name',
      label: { table: 'القسم الإداري', print: 'القسم', workbook: 'القسم المرتبط' },
      empty: '-',
      cell: ({ department_name }) => department_name || 'عام / غير محدد',
    },
    {
      key: 'employees_count',
      label: { table: 'عدد الشاغلين', print: 'الشاغلين', workbook: 'عدد الشاغلين' },
      type: 'quantity',
      total: true,
      isSameInAllYears: true,
    },
    {
      key: 'description',
      label: { table: 'الوصف والملاحظات', workbook: 'الوصف الوظيفي' },
      empty: '-',
      look: 'text-soft',
    },
    { key: 'is_active', label: 'الحالة', value: stateOf, cell: stateBadge },
  ],
  actions: (row) => masterActions(POSITION, 'الوظيفة', row, row.title ?? ''),
  nothingFound: 'لا توجد وظائف تطابق بحثك عن',
})

export interface ListedEmployee extends Employee {
  fullName: string
}

export const fullNameOf = ({ name, first_name, last_name }: Employee): string =>
  name || [first_name, last_name].filter(Boolean).join(' ') || '-'

export const departmentOf = ({ department_name, department }: Employee): string =>
  department_name || department || 'عام'
export const jobOf = ({ position_title, job_title, position }: Employee): string =>
  position_title || job_title || position || '-'

const STATES: Record<string, [text: string, tone: Tone]> = {
  ACTIVE: ['نشط', 'success'],
  TERMINATED: ['منتهي الخدمة', 'danger'],
  ON_LEAVE: ['في إجازة', 'warning'],
  SUSPENDED: ['موقوف', 'quiet'],
}

function employeeBadge(employee: Employee) {
  if (!isActive(employee)) return badge('معطل', 'danger')
  return badge(...(STATES[employee.status || 'ACTIVE'] ?? [employee.status, 'success']))
}

/** CSS class for the balance of an employee's account: above 0 the company owes the employee. */
export function balanceClass(balance: unknown): string {
  const amount = numberOrZero(balance)
  return amount > 0 ? 'text-warning' : amount < 0 ? 'text-info' : ''
}

const statementArgs = ({
  id,
  account_id,
  fullName,
}: ListedEmployee): MarkupArguments<'openPartnerAccountActivityModal'> => [
  'EMPLOYEE',
  id,
  account_id ?? '',
  fullName,
]

defineList<ListedEmployee>({
  name: 'employees',
  searchPlaceholder: 'ابحث باسم الموظف أو الكود أو الحساب المالي أو الرقم القومي أو الوظيفة...',
  searchConfig: {
    nameFields: [
      'fullName',
      'name_en',
      'department',
      'department_name',
      'job_title',
      'position',
      'position_title',
      'account_name',
      'national_id',
      'work_location',
      'employment_type',
    ],
    codeFields: ['employee_code', 'account_code', 'phone', 'national_id'],
  },
  sortDefaultField: 'fullName',
  sortDefaultDir: 'asc',
  sortFields: {
    fullName: 'اسم الموظف',
    employee_code: 'كود الموظف',
    account_code: 'كود الحساب المالي',
    department: 'القسم',
    job_title: 'المسمى الوظيفي',
    basic_salary: 'الراتب الأساسي',
    national_id: 'الرقم القومي',
    status: 'الحالة',
  },
  printTitle: 'سجل الموظفين والموارد البشرية',
  printSubtitle: 'بيانات العاملين والأقسام والحسابات المالية الفرعية والرواتب المعتمدة',
  outputRights: { export: 'hr.employee.export', print: 'hr.employee.print' },
  filenamePrefix: 'سجل_الموظفين',
  prepareRow: (employee) => ({ ...employee, fullName: fullNameOf(employee) }),
  extraHeaderButtons: () => headerButton('إضافة موظف جديد', 'openAddEmployeeModal'),
  columns: [
    {
      key: 'employee_code',
      label: 'كود الموظف',
      type: 'code',
      value: ({ employee_code, code }) => employee_code || code,
      look: 'strong',
    },
    {
      key: 'fullName',
      label: { table: 'الاسم الكامل', print: 'اسم الموظف', workbook: 'اسم الموظف' },
      cell: ({ fullName, name_en }) =>
        html`<span class="strong">${fullName}</span>${name_en && html`<small class="cell-note">${name_en}</small>`}`,
    },
    { key: 'name_en', label: { workbook: 'الاسم بالإنجليزية' }, empty: '-' },
    {
      key: 'account_code',
      label: { table: 'الحساب (235)', print: 'كود الحساب (235)', workbook: 'كود الحساب المالي (235)' },
      type: 'code',
      empty: '-',
      cell: (employee) =>
        employee.account_code && hasMember('openPartnerAccountActivityModal')
          ? html`<button type="button" class="btn btn-sm btn-quiet" title="فتح كشف حركة حساب الموظف في الأستاذ العام (235)"
              ${callOnClick('openPartnerAccountActivityModal', ...statementArgs(employee))}>${employee.account_code}</button>`
          : employee.account_code || '-',
    },
    { key: 'national_id', label: 'الرقم القومي', empty: '-', look: 'code' },
    { key: 'department', label: 'القسم', value: departmentOf },
    {
      key: 'job_title',
      label: { table: 'المسمى الوظيفي', print: 'الوظيفة', workbook: 'المسمى الوظيفي' },
      value: jobOf,
    },
    {
      key: 'basic_salary',
      label: 'الراتب الأساسي',
      type: 'money',
      total: true,
      isSameInAllYears: true,
      look: 'strong text-success',
    },
    {
      key: 'account_balance',
      label: { table: 'رصيد الحساب', workbook: 'رصيد الحساب' },
      type: 'money',
      total: true,
      value: ({ account_balance }) => numberOrZero(account_balance),
      look: ({ account_balance }) => `strong ${balanceClass(account_balance) || 'text-soft'}`,
    },
    { key: 'phone', label: 'الهاتف', empty: '-', look: 'code' },
    {
      key: 'status',
      label: { table: 'الحالة', workbook: 'الحالة' },
      value: ({ status }) => status || 'ACTIVE',
      cell: employeeBadge,
    },
  ],
  actions: (employee) => {
    const { id, fullName } = employee
    const active = isActive(employee)
    return [
      {
        text: 'ملف',
        tooltip: 'عرض ملف الموظف الكامل',
        icon: 'user',
        call: 'openViewEmployeeModal',
        args: [id],
      },
      {
        text: 'طباعة',
        tooltip: 'طباعة البطاقة التعريفية والملف الرسمي',
        icon: 'print',
        call: 'printEmployeeDossier',
        args: [id],
      },
      {
        text: 'تعديل',
        tooltip: 'تعديل بيانات الموظف',
        icon: 'edit',
        call: 'openEditEmployeeModal',
        args: [id],
      },
      {
        text: 'كشف',
        tooltip: 'عرض حركة الحساب المالي في الأستاذ العام (235)',
        call: 'openPartnerAccountActivityModal',
        args: statementArgs(employee),
      },
      {
        text: active ? 'تعطيل' : 'تفعيل',
        tooltip: `${active ? 'تعطيل' : 'تفعيل'} حساب الموظف`,
        call: 'toggleEmployeeActive',
        args: [id, active ? 1 : 0, fullName],
      },
      {
        text: 'حذف',
        tooltip: 'حذف الموظف نهائياً',
        icon: 'delete',
        tone: 'danger',
        call: 'deleteEmployee',
        args: [id, fullName],
      },
    ]
  },
  nothingFound: 'لا يوجد موظفون يطابقون بحثك عن',
})
