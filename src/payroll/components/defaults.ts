import type { Row } from '../../db/sql.ts'
import type { SalaryAccounts } from '../ledger.ts'
import type { ComponentType } from './kinds.ts'

type DefaultComponent = Row & {
  code: string
  /** `ALLOWANCE` by default. */
  component_type?: ComponentType
  /** The salary account that the component is posted to. */
  expense: keyof SalaryAccounts
}

/** The components created for every company, in the order of lists. */
export const DEFAULT_COMPONENTS: readonly DefaultComponent[] = [
  {
    code: 'CMP-001',
    name: 'الراتب الأساسي التعاقدي',
    name_en: 'Basic Contractual Salary',
    description: 'الراتب الأساسي الشهري المحدد في ملف وعقد الموظف',
    component_type: 'BASIC_SALARY',
    is_taxable: 1,
    is_system: 1,
    expense: 'salariesExpId',
  },
  {
    code: 'CMP-002',
    name: 'بدل انتقالات ثابت',
    name_en: 'Transportation Allowance',
    description: 'بدل انتقالات شهري ثابت يضاف لاستحقاقات الموظف',
    expense: 'transportExpId',
  },
  {
    code: 'CMP-003',
    name: 'بدل سكن وإعاشة',
    name_en: 'Housing Allowance',
    description: 'بدل سكن شهري (نسبة من الراتب الأساسي أو مبلغ ثابت)',
    calculation_method: 'PERCENT_OF_BASIC',
    expense: 'housingExpId',
  },
  {
    code: 'CMP-004',
    name: 'مكافآت وحوافز الأداء والإنتاج',
    name_en: 'Performance Bonus & Incentives',
    description: 'حوافز ومكافآت متغيرة أو لمرة واحدة حسب الأداء',
    component_type: 'BONUS',
    frequency: 'ONE_TIME',
    eligibility_scope: 'ASSIGNED_ONLY',
    is_taxable: 1,
    expense: 'salariesExpId',
  },
  {
    code: 'CMP-005',
    name: 'أجر ساعات العمل الإضافي المعتمد',
    name_en: 'Approved Overtime Earnings',
    description: 'يُحتسب من ساعات الإضافي المعتمدة في الحضور × أجر الساعة × معامل الإضافي',
    component_type: 'OVERTIME',
    calculation_method: 'HOURLY_RATE_MULTIPLIER',
    default_value: 1.5,
    frequency: 'ATTENDANCE_LINKED',
    is_taxable: 1,
    is_system: 1,
    expense: 'overtimeExpId',
  },
  {
    code: 'CMP-006',
    name: 'خصم / جزاء إداري',
    name_en: 'Administrative / Disciplinary Deduction',
    description: 'خصم إداري أو استقطاع جزاءات لمرة واحدة أو متكرر',
    component_type: 'DEDUCTION',
    is_variable: 1,
    frequency: 'ONE_TIME',
    eligibility_scope: 'ASSIGNED_ONLY',
    expense: 'deductionsAccId',
  },
  {
    code: 'CMP-007',
    name: 'استقطاع قسط سلفة موظف',
    name_en: 'Employee Advance Installment Deduction',
    description: 'يدرج تلقائياً من جدول أقساط السلف المستحقة للمراجعة والاعتماد قبل الترحيل',
    component_type: 'ADVANCE_DEDUCTION',
    frequency: 'INSTALLMENT_SCHEDULE',
    eligibility_scope: 'ASSIGNED_ONLY',
    is_system: 1,
    expense: 'empParentLiabId',
  },
  {
    code: 'CMP-008',
    name: 'استقطاع قانوني/ضريبي مهيأ (حصة الموظف)',
    name_en: 'Configured Statutory / Tax Deduction (Employee)',
    description: 'استقطاع ضريبي أو تأميني مهيأ حسب سياسة الشركة المعتمدة (الافتراضي 0% بدون نسب مفترضة)',
    component_type: 'STATUTORY_DEDUCTION',
    calculation_method: 'POLICY_CONFIGURED_RATE',
    statutory_policy_notes:
      'لا يتم تطبيق أي نسبة ضريبية أو تأمينية إلا بعد تهيئتها واعتمادها صراحة من إدارة الشركة (الافتراضي 0%)',
    expense: 'deductionsAccId',
  },
  {
    code: 'CMP-009',
    name: 'مساهمة وتكاليف صاحب العمل المهيأة',
    name_en: 'Configured Employer Contribution / Cost',
    description: 'تكلفة ومساهمة صاحب العمل الإضافية (تأمينات/مزايا) حسب السياسة المهيأة',
    component_type: 'EMPLOYER_CONTRIBUTION',
    calculation_method: 'POLICY_CONFIGURED_RATE',
    statutory_policy_notes: 'تُضبط نسبة مساهمة صاحب العمل فقط حسب السياسة المعتمدة للشركة (الافتراضي 0%)',
    expense: 'salariesExpId',
  },
]
