import { textOf } from '../../../core/text.ts'
import { db } from '../../db/connections.ts'
import { and, containing, equal, type SqlClause } from '../../db/sql.ts'
import { checkHrPermission } from '../../hr/access.ts'
import { insertWithNewId } from '../../hr/codes.ts'
import { unlessAll } from '../../hr/requests.ts'
import { withStatus } from '../../hr/shifts/shifts.ts'
import type { Ctx } from '../../http/context.ts'
import { _resolveDefaultSalaryAccounts, type SalaryAccounts } from '../ledger.ts'
import { DEFAULT_COMPONENTS } from './defaults.ts'
import {
  type CalculationMethod,
  COMPONENT_KINDS,
  type ComponentType,
  type EligibilityScope,
  type Frequency,
  type Nature,
} from './kinds.ts'

export const MISSING_COMPONENT = 'مكون الراتب غير موجود.'

/** What a salary component is, how it is calculated, who gets it and which accounts it uses. */
export interface ComponentSettings {
  name_en: string | null
  component_type: ComponentType
  nature: Nature
  is_variable: number
  calculation_method: CalculationMethod
  default_value: number
  frequency: Frequency
  eligibility_scope: EligibilityScope
  eligibility_filter_value: string | null
  /** Only recorded: no amount depends on it. */
  is_taxable: number
  is_statutory: number
  statutory_policy_notes: string | null
  effective_from: string | null
  effective_to: string | null
  expense_account_id: string | null
  liability_account_id: string | null
  is_active: number
  sort_order: number
  description: string | null
}

export interface SalaryComponent extends ComponentSettings {
  id: string
  company_id: string
  code: string
  name: string
  is_system: number
  created_at: string
  updated_at: string
  expense_account_code: string | null
  expense_account_name: string | null
  liability_account_code: string | null
  liability_account_name: string | null
  /** The number of current assignments. */
  assigned_count: number
}

/**
 * Creates the default components of a company on first use. Missing accounts are set as soon as the chart of
 * accounts has them.
 */
export function ensureDefaultSalaryComponents(companyId: string): void {
  const found = db.get<{ components: number; incomplete: number }>(
    `SELECT COUNT(*) AS components,
       TOTAL(is_system = 1 AND (expense_account_id IS NULL OR liability_account_id IS NULL)) AS incomplete
     FROM salary_components WHERE company_id = ?`,
    companyId,
  )
  if (found?.components && !found.incomplete) return
  const accounts = _resolveDefaultSalaryAccounts(companyId)
  db.transaction(() =>
    found?.components ? setMissingAccounts(companyId, accounts) : insertDefaults(companyId, accounts),
  )
}

function insertDefaults(companyId: string, accounts: SalaryAccounts): void {
  DEFAULT_COMPONENTS.forEach(({ expense, component_type = 'ALLOWANCE', ...component }, index) => {
    insertWithNewId('salary_components', {
      company_id: companyId,
      ...COMPONENT_KINDS[component_type],
      ...component,
      component_type,
      expense_account_id: accounts[expense],
      liability_account_id: accounts.empParentLiabId,
      sort_order: index + 1,
    })
  })
}

function setMissingAccounts(companyId: string, accounts: SalaryAccounts): void {
  const { salariesExpId, empParentLiabId } = accounts
  if (!salariesExpId || !empParentLiabId) return
  for (const { code, expense } of DEFAULT_COMPONENTS)
    db.run(
      `UPDATE salary_components SET expense_account_id = COALESCE(expense_account_id, ?),
         liability_account_id = COALESCE(liability_account_id, ?) WHERE company_id = ? AND code = ?`,
      accounts[expense],
      empParentLiabId,
      companyId,
      code,
    )
}

const SEARCHED = ['component.name', 'component.name_en', 'component.code', 'component.description']

export function getSalaryComponents(ctx: Ctx, filters: Ctx['query']): SalaryComponent[] {
  checkHrPermission(ctx, 'getSalaryComponents')
  ensureDefaultSalaryComponents(ctx.companyId)
  return readComponents(
    ctx.companyId,
    and(
      equal('component.component_type', unlessAll(filters.component_type)),
      equal('component.nature', unlessAll(filters.nature)),
      equal('component.frequency', unlessAll(filters.frequency)),
      withStatus('component', filters.status),
      containing(SEARCHED, textOf(filters.search)),
    ),
  )
}

export function getSalaryComponent(ctx: Ctx, id: string): SalaryComponent | undefined {
  checkHrPermission(ctx, 'getSalaryComponents')
  return readComponent(ctx.companyId, id)
}

export const readComponent = (companyId: string, id: string): SalaryComponent | undefined =>
  readComponents(companyId, { sql: 'component.id = ?', params: [id] })[0]

function readComponents(companyId: string, condition: SqlClause): SalaryComponent[] {
  const { sql, params } = and(equal('component.company_id', companyId), condition)
  return db.all<SalaryComponent>(
    `SELECT component.*, expense.code AS expense_account_code, expense.name_ar AS expense_account_name,
       liability.code AS liability_account_code, liability.name_ar AS liability_account_name,
       (SELECT COUNT(*) FROM employee_salary_components
         WHERE company_id = component.company_id AND component_id = component.id
           AND is_active = 1 AND status <> 'REVERSED') AS assigned_count
     FROM salary_components component
     LEFT JOIN accounts expense ON expense.id = component.expense_account_id
     LEFT JOIN accounts liability ON liability.id = component.liability_account_id
     WHERE ${sql} ORDER BY component.sort_order, component.code`,
    ...params,
  )
}
