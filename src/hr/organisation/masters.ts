import { flag, optionalText, textOf } from '../../../core/text.ts'
import { requireApproval } from '../../access/approval.ts'
import { auditChange } from '../../audit/changes.ts'
import { announceBy, auditBy } from '../../audit/recorder.ts'
import { db } from '../../db/connections.ts'
import { updateRow } from '../../db/rows.ts'
import { and, containing, equal, type SqlClause } from '../../db/sql.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { type RequestData, readTextField } from '../../http/requestFields.ts'
import { codeFor, insertWithNewId, isCodeTaken } from '../codes.ts'
import { withStatus } from '../shifts/shifts.ts'
import type { Master, MasterList } from './lists.ts'

/**
 * SQL for the employees who belong to the department or position `own`, by its id or, without an id, by its
 * name.
 */
const membersCondition = ({ link, texts, name }: MasterList): string => {
  const named = texts.map((text) => `employee.${text} = own.${name}`).join(' OR ')
  return `employee.company_id = own.company_id
    AND (employee.${link} = own.id OR (employee.${link} IS NULL AND (${named})))`
}

export function getMasters(companyId: string, list: MasterList, query: Ctx['query']): Master[] {
  return readMasters(
    companyId,
    list,
    and(
      withStatus('own', query.status),
      containing(list.searched, textOf(query.search)),
      list.table === 'positions'
        ? equal('own.department_id', readTextField(query, 'departmentId'))
        : undefined,
    ),
  )
}

export const getMaster = (companyId: string, list: MasterList, id: string): Master | undefined =>
  readMasters(companyId, list, { sql: 'own.id = ?', params: [id] })[0]

function readMasters(companyId: string, list: MasterList, condition: SqlClause): Master[] {
  const { sql, params } = and({ sql: 'own.company_id = ?', params: [companyId] }, condition)
  return db.all<Master>(
    `SELECT own.*, ${list.columns},
       (SELECT COUNT(*) FROM employees employee WHERE ${membersCondition(list)}) AS employees_count
     FROM ${list.table} own ${list.joins} WHERE ${sql} ORDER BY own.code, own.${list.name}`,
    ...params,
  )
}

export function createMaster(ctx: Ctx, list: MasterList, data: RequestData): Master {
  const { companyId } = ctx
  return db.transaction(() => {
    const name = textOf(list.nameOf(data))
    assertName(companyId, list, name)
    const id = insertWithNewId(list.table, {
      company_id: companyId,
      code: codeFor(companyId, list.table, textOf(data.code), list.messages.created.codeTaken),
      [list.name]: name,
      description: optionalText(data.description),
      is_active: flag(data.is_active) ?? 1,
      ...list.ownValues(companyId, data),
    })
    const created = getMaster(companyId, list, id) as Master
    const { code, is_active, basic_salary_min, basic_salary_max } = created
    const band = { basicSalaryMin: basic_salary_min, basicSalaryMax: basic_salary_max }
    recordAudit(ctx, list, 'CREATE', id, {
      newValues: { code, [list.name]: name, ...list.audited(created), ...band, isActive: is_active },
    })
    return created
  })
}

/** Fields missing from the form stay. A new name is copied to all employees who belong to the row. */
export function updateMaster(ctx: Ctx, list: MasterList, id: string, data: RequestData): Master {
  const { companyId } = ctx
  const stored = approvedMaster(ctx, list, 'UPDATE', id)
  const sentName = list.nameOf(data)
  const name = sentName === undefined ? (stored[list.name] ?? '') : textOf(sentName)
  assertName(companyId, list, name, stored)
  const code = data.code === undefined ? stored.code : textOf(data.code)
  if (!code) throw new Refusal(list.messages.missingCode)
  if (code !== stored.code && isCodeTaken(companyId, list.table, code))
    throw new Refusal(list.messages.changed.codeTaken(code))

  return auditChange(ctx, { ...entityOf(list, id), action: actionOn(list, 'UPDATE') }, () => {
    updateRow(list.table, id, {
      code,
      [list.name]: name,
      description: optionalText(data.description),
      is_active: flag(data.is_active),
      ...list.ownValues(companyId, data, stored),
    })
    if (name !== stored[list.name]) {
      renameMembers(list, stored, name)
      replaceInComponents(list, companyId, stored[list.name], name)
    }
    return getMaster(companyId, list, id) as Master
  })
}

function renameMembers({ link, texts, name }: MasterList, stored: Master, newName: string): void {
  // Employees are linked by id, or only by the old name in the text column.
  for (const text of texts)
    db.run(
      `UPDATE employees SET ${text} = ?
       WHERE company_id = ? AND (${link} = ? OR (${link} IS NULL AND ${text} = ?))`,
      newName,
      stored.company_id,
      stored.id,
      stored[name],
    )
}

/** Salary components for one department or position refer to it by id or by name. */
function replaceInComponents(
  { entityType }: MasterList,
  companyId: string,
  reference: string | undefined,
  newReference: string,
): void {
  db.run(
    `UPDATE salary_components SET eligibility_filter_value = ?
     WHERE company_id = ? AND eligibility_scope = ? AND eligibility_filter_value = ?`,
    newReference,
    companyId,
    entityType.toUpperCase(),
    reference,
  )
}

export function deleteMaster(ctx: Ctx, list: MasterList, id: string) {
  const { messages } = list
  const { code, employees_count, positions_count = 0, ...stored } = approvedMaster(ctx, list, 'DELETE', id)
  const name = stored[list.name] ?? ''
  // Payroll runs first, because they can never be removed. Otherwise users would move the employees in vain.
  const run = payrollRunOf(id)
  if (messages.hasPayrollRun && run) throw new Refusal(messages.hasPayrollRun(name, run.code))
  if (employees_count > 0) throw new Refusal(messages.hasEmployees(name, employees_count))
  if (messages.hasPositions && positions_count > 0)
    throw new Refusal(messages.hasPositions(name, positions_count))
  db.transaction(() => {
    recordAudit(ctx, list, 'DELETE', id, { oldValues: { code, [list.name]: name } })
    // If it is added again later, it has another id, but the components still apply to it.
    replaceInComponents(list, ctx.companyId, id, name)
    db.run(`DELETE FROM ${list.table} WHERE id = ?`, id)
  })
  return { success: true, message: messages.deleted }
}

/** A run without its department would count as one of the whole company and pay all employees. */
const payrollRunOf = (departmentId: string) =>
  db.get<{ code: string }>(
    "SELECT code FROM payroll_runs WHERE department_id = ? AND status <> 'REVERSED'",
    departmentId,
  )

export function toggleMaster(ctx: Ctx, list: MasterList, id: string): Master {
  const { is_active } = approvedMaster(ctx, list, 'TOGGLE', id)
  updateRow(list.table, id, { is_active: is_active ? 0 : 1 })
  announceBy(ctx, { ...entityOf(list, id), action: actionOn(list, 'TOGGLE') })
  return getMaster(ctx.companyId, list, id) as Master
}

function assertName(companyId: string, list: MasterList, name: string, stored?: Master): void {
  const texts = stored ? list.messages.changed : list.messages.created
  if (!name) throw new Refusal(texts.missingName)
  const same = `SELECT 1 FROM ${list.table} WHERE company_id = ? AND ${list.name} = ?`
  if (name !== stored?.[list.name] && db.get(same, companyId, name)) throw new Refusal(texts.nameTaken(name))
}

type Act = 'CREATE' | 'UPDATE' | 'DELETE' | 'TOGGLE'

const actionOn = ({ entityType }: MasterList, act: Act): string => `${act}_${entityType.toUpperCase()}`

const entityOf = ({ entityType }: MasterList, entityId: string) => ({ module: 'HR', entityType, entityId })

function approvedMaster(ctx: Ctx, list: MasterList, act: Act, id: string): Master {
  requireApproval(ctx, { action: actionOn(list, act), entityType: list.entityType, entityId: id })
  const stored = getMaster(ctx.companyId, list, id)
  if (!stored) throw new Refusal(list.messages.missing)
  return stored
}

function recordAudit(ctx: Ctx, list: MasterList, act: Act, id: string, values: object): void {
  auditBy(ctx, { ...entityOf(list, id), action: actionOn(list, act), ...values })
}
