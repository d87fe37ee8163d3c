/** The staff workspace: employees, departments, positions, shifts, attendance and leave. */
import {
  callButton,
  drawWorkspace,
  firstRecordMessage,
  openTab,
  type TabSpec,
  type Workspace,
} from '../../frame/index.ts'
import { html } from '../../kit/index.ts'
import { addMembers } from '../../shell/modules.ts'
import { renderHrAttendanceTab } from './attendance/tab.ts'
import type { HrTab } from './changes.ts'
import { renderHrLeavesTab } from './leave/tab.ts'
import { renderHrShiftsTab } from './shifts.ts'

const TABS: readonly (TabSpec & { key: HrTab })[] = [
  {
    key: 'employees',
    label: 'سجل الموظفين',
    rights: ['hr.employee.view'],
    list: 'employees',
    path: 'employees',
    empty: () =>
      firstRecordMessage('لا يوجد موظفون مسجلون بعد', 'أضف فريق العمل وبيانات الوظائف والرواتب الأساسية.', {
        text: 'إضافة أول موظف',
        call: 'openAddEmployeeModal',
      }),
    failure: 'خطأ في تحميل الموظفين:',
  },
  {
    key: 'departments',
    label: 'الأقسام الإدارية',
    rights: ['hr.department.view'],
    list: 'departments',
    path: 'departments',
    empty: () =>
      firstRecordMessage(
        'لا توجد أقسام إدارية مسجلة بعد',
        'أنشئ الأقسام الإدارية لتنظيم الموظفين وتوزيع المسؤوليات.',
        { text: 'إضافة أول قسم', call: 'openAddDepartmentModal' },
      ),
    failure: 'خطأ في تحميل الأقسام الإدارية:',
  },
  {
    key: 'positions',
    label: 'الهيكل الوظيفي',
    rights: ['hr.position.view'],
    list: 'positions',
    path: 'positions',
    empty: () =>
      firstRecordMessage(
        'لا توجد وظائف مسجلة بعد',
        'حدد المسميات والمسؤوليات الوظيفية واربطها بالأقسام المعنية.',
        {
          text: 'إضافة أول وظيفة',
          call: 'openAddPositionModal',
        },
      ),
    failure: 'خطأ في تحميل الوظائف:',
  },
  {
    key: 'shifts',
    label: 'الورديات وجداول الدوام',
    rights: ['hr.shift.view'],
    draw: renderHrShiftsTab,
  },
  {
    key: 'attendance',
    label: 'الحضور والانصراف',
    rights: ['hr.attendance.view'],
    draw: renderHrAttendanceTab,
  },
  { key: 'leaves', label: 'الإجازات والأرصدة', rights: ['hr.leave.view'], draw: renderHrLeavesTab },
]

const WORKSPACE: Workspace = { area: 'hr-tab-content', switchTab: 'switchHrTab', tabs: TABS }

const renderHr = (view: HTMLElement, tab = 'employees'): void =>
  drawWorkspace(view, WORKSPACE, tab, {
    title: 'إدارة الموارد البشرية (Human Resources)',
    purpose:
      'سجل الموظفين، الأقسام الإدارية، الهيكل الوظيفي، الورديات وجداول الدوام، الحضور والانصراف، والإجازات والأرصدة',
    actions: html`${callButton({ text: 'إضافة موظف جديد', call: 'openAddEmployeeModal', isMain: true })}
      ${callButton({ text: 'إضافة قسم', call: 'openAddDepartmentModal' })}
      ${callButton({ text: 'إضافة وظيفة', call: 'openAddPositionModal' })}
      ${callButton({ text: 'تسجيل حضور/انصراف', call: 'openAttendanceModal' })}
      ${callButton({ text: 'تقديم طلب إجازة', call: 'openLeaveRequestModal' })}`,
  })

const switchHrTab = (key: string) =>
  openTab(WORKSPACE, TABS.some((tab) => tab.key === key) ? key : 'employees')

export const members = addMembers({ renderHr, switchHrTab })
