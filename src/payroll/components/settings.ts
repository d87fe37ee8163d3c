import { wholeNumber } from '../../../core/numbers.ts'
import { flag, textOf } from '../../../core/text.ts'
import { bookDecimals } from '../../company/localization.ts'
import { requireOwned } from '../../db/owned.ts'
import { Refusal } from '../../http/refusal.ts'
import { type RequestData, readField, readTextField } from '../../http/requestFields.ts'
import type { Account } from '../../ledger/chart/accounts.ts'
import { readChoice, readDate, readPositiveOrZero } from '../fields.ts'
import { _resolveDefaultSalaryAccounts } from '../ledger.ts'
import type { ComponentSettings } from './components.ts'
import {
  _resolveNatureFromComponentType,
  CALCULATION_METHODS,
  COMPONENT_KINDS,
  COMPONENT_TYPES,
  ELIGIBILITY_SCOPES,
  FREQUENCIES,
  findWord,
} from './kinds.ts'

/** The settings of a new component. Values that are missing or unknown get the defaults of an allowance. */
export function newSettings(companyId: string, data: RequestData): ComponentSettings {
  const component_type = findWord(COMPONENT_TYPES, data.component_type) ?? 'ALLOWANCE'
  const kind = COMPONENT_KINDS[component_type]
  const accounts = _resolveDefaultSalaryAccounts(companyId)
  const defaults: ComponentSettings = {
    component_type,
    ...kind,
    name_en: null,
    description: null,
    calculation_method: 'FIXED_AMOUNT',
    default_value: 0,
    frequency: 'MONTHLY_RECURRING',
    eligibility_scope: 'ALL_EMPLOYEES',
    eligibility_filter_value: null,
    is_taxable: 0,
    statutory_policy_notes: null,
    effective_from: null,
    effective_to: null,
    expense_account_id: accounts.salariesExpId ?? null,
    liability_account_id: accounts.empParentLiabId ?? null,
    is_active: 1,
    sort_order: 20,
  }
  return changedSettings(companyId, defaults, {
    ...data,
    component_type,
    calculation_method: findWord(CALCULATION_METHODS, data.calculation_method),
    frequency: findWord(FREQUENCIES, data.frequency),
    eligibility_scope: findWord(ELIGIBILITY_SCOPES, data.eligibility_scope),
    is_statutory: data.is_statutory || kind.is_statutory,
    expense_account_id: textOf(data.expense_account_id) || undefined,
    liability_account_id: textOf(data.liability_account_id) || undefined,
    sort_order: wholeNumber(data.sort_order) || undefined,
  })
}

const MISSING_ACCOUNT = {
  expense_account_id: 'حساب المصروف/التكلفة المحدد غير موجود في شجرة الحسابات.',
  liability_account_id: 'حساب الالتزام/الاستحقاق المحدد غير موجود في شجرة الحسابات.',
}

/** The settings after the changes in a form. */
export function changedSettings(
  companyId: string,
  current: ComponentSettings,
  form: RequestData,
): ComponentSettings {
  const data = {
    ...form,
    eligibility_filter_value: readField(form, 'eligibility_filter_value', 'eligibility_ref_id'),
  }
  const given = <Name extends keyof ComponentSettings>(name: Name, read: () => ComponentSettings[Name]) =>
    readField(data, name) === undefined ? current[name] : read()
  const words = (name: 'name_en' | 'description' | 'eligibility_filter_value' | 'statutory_policy_notes') =>
    given(name, () => readTextField(data, name) || null)
  const date = (name: 'effective_from' | 'effective_to') => given(name, () => readDate(data, name) ?? null)
  const account = (name: keyof typeof MISSING_ACCOUNT) =>
    given(name, () => {
      const id = readTextField(data, name)
      return id ? requireOwned<Account>('accounts', companyId, id, MISSING_ACCOUNT[name]).id : null
    })
  const flagOf = (name: 'is_variable' | 'is_taxable' | 'is_statutory' | 'is_active') =>
    flag(readField(data, name)) ?? current[name]

  const component_type = readChoice(data, 'component_type', COMPONENT_TYPES) ?? current.component_type
  const nature = readTextField(data, 'nature')
  const settings: ComponentSettings = {
    component_type,
    nature: nature ? _resolveNatureFromComponentType(component_type, nature) : current.nature,
    calculation_method:
      readChoice(data, 'calculation_method', CALCULATION_METHODS) ?? current.calculation_method,
    default_value: given(
      'default_value',
      () => readPositiveOrZero(data, 'default_value', bookDecimals(companyId)) ?? 0,
    ),
    frequency: readChoice(data, 'frequency', FREQUENCIES) ?? current.frequency,
    eligibility_scope: readChoice(data, 'eligibility_scope', ELIGIBILITY_SCOPES) ?? current.eligibility_scope,
    eligibility_filter_value: words('eligibility_filter_value'),
    is_variable: flagOf('is_variable'),
    is_taxable: flagOf('is_taxable'),
    is_statutory: flagOf('is_statutory'),
    is_active: flagOf('is_active'),
    statutory_policy_notes: words('statutory_policy_notes'),
    effective_from: date('effective_from'),
    effective_to: date('effective_to'),
    expense_account_id: account('expense_account_id'),
    liability_account_id: account('liability_account_id'),
    sort_order: given('sort_order', () => wholeNumber(readField(data, 'sort_order')) || 10),
    name_en: words('name_en'),
    description: words('description'),
  }
  assertValid(settings)
  return settings
}

function assertValid(settings: ComponentSettings): void {
  const { is_statutory, default_value, statutory_policy_notes, effective_from, effective_to } = settings
  if (is_statutory && default_value > 0 && !statutory_policy_notes)
    throw new Refusal(
      'عند تحديد نسبة ضريبية أو تأمينية قانونية أكبر من الصفر، يجب توثيق السياسة المعتمدة في حقل (بيان السياسة الضريبية/التأمينية).',
    )
  if (effective_from && effective_to && effective_to < effective_from)
    throw new Refusal('تاريخ نهاية السريان لا يمكن أن يكون قبل تاريخ بداية السريان.')
}
