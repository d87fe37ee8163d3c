import { EMPLOYMENT_TYPES } from '../../../core/choices.ts'
import { positiveOrZero } from '../../../core/numbers.ts'
import { flag, optionalText, textOf } from '../../../core/text.ts'
import { db } from '../../db/connections.ts'
import { findOwned } from '../../db/owned.ts'
import type { Row } from '../../db/sql.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import type { EmployeeRow } from './employees.ts'

/** SUSPENDED is missing: only `toggleEmployeeActive` sets it, together with `is_active`. */
const STATUSES = ['ACTIVE', 'ON_LEAVE', 'TERMINATED']

/**
 * The values of a form except name and code. Fields missing from the form stay as stored, or get a default
 * for a new employee.
 */
export function valuesOf(companyId: string, data: RequestData, stored?: EmployeeRow): Row {
  const text = (value: unknown, fallback = '') =>
    value === undefined && stored ? undefined : textOf(value) || fallback
  const oneOf = (known: readonly string[], value: unknown) =>
    known.find((word) => word === value) ?? (stored ? undefined : known[0])
  const status = oneOf(STATUSES, data.status)
  return {
    national_id: nationalIdOf(companyId, data, stored),
    ...departmentOf(companyId, data, stored),
    ...positionOf(companyId, data, stored),
    manager_id: managerOf(companyId, data, stored),
    shift_id: linkedId('work_shifts', companyId, data.shift_id),
    ...contractOf(data, stored),
    name_en: optionalText(data.name_en),
    address: optionalText(data.address),
    notes: optionalText(data.notes),
    phone: text(data.phone),
    email: text(data.email),
    work_location: text(data.work_location, 'المقر الرئيسي'),
    employment_type: oneOf(Object.keys(EMPLOYMENT_TYPES), data.employment_type),
    contract_type: text(data.contract_type, 'LIMITED'),
    basic_salary: data.basic_salary === undefined && stored ? undefined : positiveOrZero(data.basic_salary),
    documents: documentsOf(data.documents),
    status,
    is_active:
      (status ?? stored?.status) === 'TERMINATED' ? 0 : (flag(data.is_active) ?? stored?.is_active ?? 1),
  }
}

/** The full name, or given and family name joined. */
export function nameOf(data: RequestData, stored?: EmployeeRow): string {
  const full = textOf(data.name)
  if (full) return full
  if (stored && data.first_name === undefined && data.last_name === undefined) return stored.name
  const part = (key: 'first_name' | 'last_name') =>
    data[key] === undefined ? textOf(stored?.[key]) : textOf(data[key])
  return [part('first_name'), part('last_name')].filter(Boolean).join(' ')
}

function nationalIdOf(companyId: string, data: RequestData, stored?: EmployeeRow): string {
  const nationalId = textOf(data.national_id === undefined ? stored?.national_id : data.national_id)
  const holder =
    nationalId &&
    db.get<{ name: string; code: string }>(
      'SELECT name, code FROM employees WHERE company_id = ? AND national_id = ? AND id <> ?',
      companyId,
      nationalId,
      stored?.id ?? '',
    )
  if (holder)
    throw new Refusal(
      `الرقم القومي / الهوية (${nationalId}) مسجل مسبقاً للموظف ${holder.name} (${holder.code}).`,
    )
  return nationalId
}

/** The id if it belongs to a row of this company, otherwise null. */
function linkedId(table: string, companyId: string, id: unknown): string | null | undefined {
  if (id === undefined) return undefined
  return findOwned<{ id: string }>(table, companyId, textOf(id))?.id ?? null
}

function managerOf(companyId: string, data: RequestData, stored?: EmployeeRow): string | null | undefined {
  if (stored && textOf(data.manager_id) === stored.id)
    throw new Refusal('لا يمكن للموظف أن يكون مديراً لنفسه.')
  return linkedId('employees', companyId, data.manager_id)
}

/** The id of the department or position with this name or code. */
const findByNameOrCode = (table: string, column: string, companyId: string, text: string): string | null =>
  db.get<{ id: string }>(
    `SELECT id FROM ${table} WHERE company_id = ? AND (${column} = ? OR code = ?)`,
    companyId,
    text,
    text,
  )?.id ?? null

const ANY_DEPARTMENT = 'عام'
const ANY_POSITION = 'موظف'

function departmentOf(companyId: string, data: RequestData, stored?: EmployeeRow): Row {
  const id = textOf(data.department_id)
  const department = findOwned<{ id: string; name: string }>('departments', companyId, id)
  if (department) return { department_id: department.id, department: department.name }
  const text = textOf(data.department) || ANY_DEPARTMENT
  if (stored) {
    if (id || (data.department_id === undefined && data.department === undefined)) return {}
    if (data.department_id !== undefined) return { department_id: null, department: text }
  }
  const isNamed = !id && text !== ANY_DEPARTMENT
  return {
    department: text,
    department_id: isNamed ? findByNameOrCode('departments', 'name', companyId, text) : null,
  }
}

function positionOf(companyId: string, data: RequestData, stored?: EmployeeRow): Row {
  const id = textOf(data.position_id)
  const linked = findOwned<{ id: string; title: string }>('positions', companyId, id)
  if (linked) return { position_id: linked.id, position: linked.title, job_title: linked.title }
  const position = textOf(data.position) || textOf(data.job_title) || ANY_POSITION
  const texts = { position, job_title: textOf(data.job_title) || position }
  if (stored) {
    const isSent = data.position !== undefined || data.job_title !== undefined
    if (id || (data.position_id === undefined && !isSent)) return {}
    if (data.position_id !== undefined) return { position_id: null, ...texts }
  }
  const isNamed = !id && position !== ANY_POSITION
  return {
    ...texts,
    position_id: isNamed ? findByNameOrCode('positions', 'title', companyId, position) : null,
  }
}

function contractOf(data: RequestData, stored?: EmployeeRow): Row {
  const dates = {
    contract_start_date: optionalText(data.contract_start_date),
    contract_end_date: optionalText(data.contract_end_date),
  }
  const start =
    dates.contract_start_date === undefined ? stored?.contract_start_date : dates.contract_start_date
  const end = dates.contract_end_date === undefined ? stored?.contract_end_date : dates.contract_end_date
  if (start && end && end < start) throw new Refusal('تاريخ نهاية العقد لا يمكن أن يسبق تاريخ بداية العقد.')
  return dates
}

const documentsOf = (value: unknown): string | null | undefined =>
  value && typeof value === 'object' ? JSON.stringify(value) : optionalText(value)
