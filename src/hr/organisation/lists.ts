/** Departments and positions work in the same way. This file has what differs; `masters.ts` does the work. */
import { numberOrZero } from '../../../core/numbers.ts'
import { optionalText, textOf } from '../../../core/text.ts'
import { findOwned } from '../../db/owned.ts'
import type { Row } from '../../db/sql.ts'
import type { RequestData } from '../../http/requestFields.ts'

/** A department or a position, with the data that lists and forms show. */
export interface Master {
  id: string
  company_id: string
  code: string
  description: string | null
  is_active: number
  created_at: string
  updated_at: string
  employees_count: number

  /** The members from here on belong to departments only. */
  name?: string
  name_en?: string | null
  manager_id?: string | null
  /** The name entered by a user, otherwise that of the linked employee. */
  manager_name?: string | null
  manager_code?: string | null
  positions_count?: number

  /** The members from here on belong to positions only. */
  title?: string
  title_en?: string | null
  department_id?: string | null
  department_name?: string | null
  department_code?: string | null
  basic_salary_min?: number
  basic_salary_max?: number
}

interface NameRefusals {
  missingName: string
  nameTaken(name: string): string
  codeTaken(code: string): string
}

/** Everything in which departments and positions differ. */
export interface MasterList {
  table: 'departments' | 'positions'
  entityType: 'Department' | 'Position'
  permission: 'hr.department' | 'hr.position'
  name: 'name' | 'title'
  /**
   * The columns of employees that refer to a row: `link` holds its id; if `link` is empty, one of `texts`
   * holds its name.
   */
  link: 'department_id' | 'position_id'
  texts: readonly ('department' | 'position' | 'job_title')[]
  /** SQL for additional columns; the alias of the row is `own`. */
  columns: string
  joins: string
  searched: readonly string[]
  /** The name sent with a form. */
  nameOf(data: RequestData): unknown
  /** The values of columns that only this table has. */
  ownValues(companyId: string, data: RequestData, stored?: Master): Row
  audited(row: Master): object
  messages: {
    missing: string
    missingCode: string
    created: NameRefusals
    changed: NameRefusals
    hasEmployees(name: string, count: number): string
    hasPositions?(name: string, count: number): string
    /** Only departments have payroll runs. */
    hasPayrollRun?(name: string, run: string): string
    saved: string
    updated: string
    deleted: string
    toggled(isActive: boolean): string
  }
}

export const DEPARTMENTS: MasterList = {
  table: 'departments',
  entityType: 'Department',
  permission: 'hr.department',
  name: 'name',
  link: 'department_id',
  texts: ['department'],
  columns: `COALESCE(NULLIF(TRIM(own.manager_name), ''), manager.name) AS manager_name,
    manager.code AS manager_code,
    (SELECT COUNT(*) FROM positions WHERE department_id = own.id AND company_id = own.company_id)
      AS positions_count`,
  joins: 'LEFT JOIN employees manager ON manager.id = own.manager_id',
  searched: ['own.name', 'own.name_en', 'own.code', 'own.description', 'own.manager_name', 'manager.name'],
  nameOf: ({ name }) => name,
  ownValues: (companyId, data, stored) => ({
    name_en: optionalText(data.name_en),
    ...managerOf(companyId, data, stored),
  }),
  audited: ({ name_en, manager_id, manager_name }) => ({
    nameEn: name_en,
    managerId: manager_id,
    managerName: manager_name,
  }),
  messages: {
    missing: 'القسم غير موجود.',
    missingCode: 'كود القسم مطلوب ولا يمكن تركه فارغاً.',
    created: {
      missingName: 'يرجى إدخال اسم القسم الإداري.',
      nameTaken: (name) => `اسم القسم (${name}) مسجل مسبقاً في الشركة.`,
      codeTaken: (code) => `كود القسم (${code}) مسجل مسبقاً.`,
    },
    changed: {
      missingName: 'اسم القسم مطلوب ولا يمكن تركه فارغاً.',
      nameTaken: (name) => `اسم القسم (${name}) مسجل لقسم آخر.`,
      codeTaken: (code) => `كود القسم (${code}) مسجل لقسم آخر.`,
    },
    hasEmployees: (name, count) =>
      `لا يمكن حذف القسم (${name}) لوجود (${count}) موظف مسجلين به. يرجى نقل الموظفين أولاً أو تعطيل القسم بدلاً من حذفه.`,
    hasPositions: (name, count) =>
      `لا يمكن حذف القسم (${name}) لوجود (${count}) وظيفة مرتبطة به. يرجى نقل أو حذف الوظائف أولاً.`,
    hasPayrollRun: (name, run) =>
      `لا يمكن حذف القسم (${name}) لوجود مسير رواتب خاص به (${run}). يرجى تعطيل القسم بدلاً من حذفه.`,
    saved: 'تم إنشاء القسم الإداري بنجاح.',
    updated: 'تم تحديث بيانات القسم بنجاح.',
    deleted: 'تم حذف القسم بنجاح.',
    toggled: (isActive) => (isActive ? 'تم تنشيط القسم بنجاح.' : 'تم تعطيل القسم بنجاح.'),
  },
}

export const POSITIONS: MasterList = {
  table: 'positions',
  entityType: 'Position',
  permission: 'hr.position',
  name: 'title',
  link: 'position_id',
  texts: ['position', 'job_title'],
  columns: 'department.name AS department_name, department.code AS department_code',
  joins: 'LEFT JOIN departments department ON department.id = own.department_id',
  searched: ['own.title', 'own.title_en', 'own.code', 'own.description', 'department.name'],
  nameOf: ({ title, name }) => title ?? name,
  ownValues: (companyId, data, stored) => ({
    title_en: optionalText(data.title_en),
    department_id:
      data.department_id === undefined
        ? undefined
        : (findOwned<Master>('departments', companyId, textOf(data.department_id))?.id ?? null),
    ...salaryBandOf(data, stored),
  }),
  audited: ({ title_en, department_id }) => ({ titleEn: title_en, departmentId: department_id }),
  messages: {
    missing: 'الوظيفة غير موجودة.',
    missingCode: 'كود الوظيفة مطلوب ولا يمكن تركه فارغاً.',
    created: {
      missingName: 'يرجى إدخال المسمى الوظيفي.',
      nameTaken: (title) => `المسمى الوظيفي (${title}) مسجل مسبقاً في الشركة.`,
      codeTaken: (code) => `كود الوظيفة (${code}) مسجل مسبقاً.`,
    },
    changed: {
      missingName: 'المسمى الوظيفي مطلوب ولا يمكن تركه فارغاً.',
      nameTaken: (title) => `المسمى الوظيفي (${title}) مسجل لوظيفة أخرى.`,
      codeTaken: (code) => `كود الوظيفة (${code}) مسجل لوظيفة أخرى.`,
    },
    hasEmployees: (title, count) =>
      `لا يمكن حذف الوظيفة (${title}) لوجود (${count}) موظف مسجلين عليها. يرجى نقل الموظفين أولاً أو تعطيل الوظيفة بدلاً من حذفها.`,
    saved: 'تم إنشاء المسمى الوظيفي بنجاح.',
    updated: 'تم تحديث بيانات الوظيفة بنجاح.',
    deleted: 'تم حذف الوظيفة بنجاح.',
    toggled: (isActive) => (isActive ? 'تم تنشيط الوظيفة بنجاح.' : 'تم تعطيل الوظيفة بنجاح.'),
  },
}

/** The manager's name is that of the linked employee, unless the form sends another one. */
function managerOf(companyId: string, data: RequestData, stored?: Master): Row {
  const typed = optionalText(data.manager_name)
  const sentName = stored ? typed : typed || undefined
  if (data.manager_id === undefined)
    return { manager_name: sentName === undefined ? stored?.manager_name : sentName }

  const sent = textOf(data.manager_id)
  const find = (id: unknown) => findOwned<{ id: string; name: string }>('employees', companyId, id)
  const manager = find(sent)
  const manager_id = manager?.id ?? null
  if (sentName !== undefined) return { manager_id, manager_name: sentName }
  if (manager)
    return {
      manager_id,
      manager_name: manager_id === stored?.manager_id ? stored.manager_name : manager.name,
    }
  const kept = stored?.manager_name === find(stored?.manager_id)?.name ? null : stored?.manager_name
  return { manager_id, manager_name: kept || sent || null }
}

/** The maximum is never below the minimum. */
function salaryBandOf(data: RequestData, stored?: Master): Row {
  const amount = (value: unknown, kept = 0) => (value === undefined ? kept : numberOrZero(value))
  const basic_salary_min = Math.max(0, amount(data.basic_salary_min, stored?.basic_salary_min))
  const highest = amount(data.basic_salary_max, stored?.basic_salary_max)
  return { basic_salary_min, basic_salary_max: Math.max(basic_salary_min, highest) }
}
