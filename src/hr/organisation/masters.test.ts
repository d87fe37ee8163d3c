import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { COMPANY, ctxOf, OTHER_ADMIN } from '../../../tests/harness.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { nextCode } from '../codes.ts'
import { DEPARTMENTS, type MasterList, POSITIONS } from './lists.ts'
import { createMaster, deleteMaster, getMaster, getMasters, toggleMaster, updateMaster } from './masters.ts'

const ctx = ctxOf()
const LISTS = [DEPARTMENTS, POSITIONS]

beforeEach(() => {
  for (const table of ['employees', 'positions', 'departments', 'audit_logs']) db.run(`DELETE FROM ${table}`)
})

const create = (list: MasterList, name: string, data: RequestData = {}) =>
  createMaster(ctx, list, { [list.name]: name, ...data })
const hire = (id: string, values: Record<string, string>) =>
  insertRow('employees', { id, company_id: COMPANY, code: id, name: id, ...values })
const employee = (id: string) =>
  db.get('SELECT department, position, job_title FROM employees WHERE id = ?', id)

describe('codes of departments and positions', () => {
  it('continue from the highest code of the series, in upper or lower case', () => {
    for (const list of LISTS) {
      const prefix = list === DEPARTMENTS ? 'DEP-' : 'POS-'
      assert.equal(nextCode(COMPANY, list.table), `${prefix}001`)
      create(list, 'أ', { code: `${prefix.toLowerCase()}7` })
      create(list, 'ب', { code: 'HR-01' })
      assert.equal(create(list, 'ج').code, `${prefix}008`)
      create(list, 'د', { code: `${prefix}999` })
      assert.equal(nextCode(COMPANY, list.table), `${prefix}1000`)
    }
  })

  it('skip to the next one if the series code is taken, but refuse a taken code of another form', () => {
    create(DEPARTMENTS, 'أ')
    assert.equal(create(DEPARTMENTS, 'ب', { code: 'DEP-001' }).code, 'DEP-002')
    create(DEPARTMENTS, 'ج', { code: 'SALES' })
    assert.throws(() => create(DEPARTMENTS, 'د', { code: 'SALES' }), {
      message: 'كود القسم (SALES) مسجل مسبقاً.',
    })
    createMaster(ctxOf(OTHER_ADMIN), DEPARTMENTS, { name: 'أ', code: 'SALES' })
  })
})

describe('renaming a department or position', () => {
  it('updates all employees who refer to it by id or by text', () => {
    const sales = create(DEPARTMENTS, 'المبيعات')
    const clerk = create(POSITIONS, 'محاسب')
    hire('linked', { department_id: sales.id, position_id: clerk.id, department: 'x', position: 'x' })
    hire('named', { department: 'المبيعات', position: 'محاسب', job_title: 'محاسب أول' })
    hire('other', { department: 'المخازن', position: 'أمين' })
    assert.deepEqual([getMaster(COMPANY, DEPARTMENTS, sales.id)?.employees_count], [2])

    assert.equal(updateMaster(ctx, DEPARTMENTS, sales.id, { name: 'التسويق' }).employees_count, 2)
    assert.equal(updateMaster(ctx, POSITIONS, clerk.id, { title: 'مدقق' }).employees_count, 2)
    assert.deepEqual(employee('linked'), { department: 'التسويق', position: 'مدقق', job_title: 'مدقق' })
    assert.deepEqual(employee('named'), { department: 'التسويق', position: 'مدقق', job_title: 'محاسب أول' })
    assert.deepEqual(employee('other'), { department: 'المخازن', position: 'أمين', job_title: null })
    assert.throws(() => deleteMaster(ctx, DEPARTMENTS, sales.id), {
      message: DEPARTMENTS.messages.hasEmployees('التسويق', 2),
    })
  })

  it('refuses empty and duplicate names within a company', () => {
    for (const list of LISTS) {
      const { created, changed } = list.messages
      const first = create(list, 'أ')
      create(list, 'ب')
      assert.throws(() => create(list, ' '), { message: created.missingName })
      assert.throws(() => create(list, 'ب '), { message: created.nameTaken('ب') })
      const rename = (name: string) => updateMaster(ctx, list, first.id, { [list.name]: name })
      assert.throws(() => rename('ب'), { message: changed.nameTaken('ب') })
      assert.throws(() => rename(''), { message: changed.missingName })
    }
  })
})

it('the manager name follows the linked employee unless another name is entered', () => {
  hire('mona', {})
  hire('omar', {})
  const { id, ...made } = create(DEPARTMENTS, 'المبيعات', { manager_id: 'mona' })
  const managerAfter = (data: RequestData) => {
    const { manager_id, manager_name } = updateMaster(ctx, DEPARTMENTS, id, data)
    return [manager_id, manager_name]
  }
  assert.deepEqual([made.manager_name, made.manager_code], ['mona', 'mona'])
  assert.deepEqual(managerAfter({ manager_id: 'omar' }), ['omar', 'omar'])
  assert.deepEqual(managerAfter({ description: 'x' }), ['omar', 'omar'])
  assert.deepEqual(managerAfter({ manager_name: 'أستاذ عمر' }), ['omar', 'أستاذ عمر'])
  assert.deepEqual(managerAfter({ manager_id: '' }), [null, 'أستاذ عمر'])
  assert.deepEqual(managerAfter({ manager_id: 'mona' }), ['mona', 'mona'])
  assert.deepEqual(managerAfter({ manager_id: null }), [null, null])
  assert.deepEqual(managerAfter({ manager_id: 'هالة' }), [null, 'هالة'])
})

it('the maximum of a salary band is never below its minimum', () => {
  const position = create(POSITIONS, 'محاسب', { basic_salary_min: '5,000', basic_salary_max: 3000 })
  const bandAfter = (data: RequestData) => {
    const { basic_salary_min, basic_salary_max } = updateMaster(ctx, POSITIONS, position.id, data)
    return [basic_salary_min, basic_salary_max]
  }
  assert.deepEqual([position.basic_salary_min, position.basic_salary_max], [5000, 5000])
  assert.deepEqual(bandAfter({ basic_salary_min: 7000 }), [7000, 7000])
  assert.deepEqual(bandAfter({ basic_salary_min: -10 }), [0, 7000])
})

it('lists filter by status, department and text, and the status can be toggled', () => {
  const sales = create(DEPARTMENTS, 'المبيعات', { name_en: 'Sales' })
  create(DEPARTMENTS, 'المخازن', { is_active: false })
  create(POSITIONS, 'بائع', { department_id: sales.id })
  create(POSITIONS, 'أمين')
  const found = (list: MasterList, query: Record<string, string>) =>
    getMasters(COMPANY, list, query).map((row) => row[list.name])
  assert.deepEqual(found(DEPARTMENTS, { status: 'INACTIVE' }), ['المخازن'])
  assert.deepEqual(found(DEPARTMENTS, { status: 'active' }), ['المبيعات', 'المخازن'])
  assert.deepEqual(found(DEPARTMENTS, { search: ' sal' }), ['المبيعات'])
  assert.deepEqual(found(POSITIONS, { departmentId: sales.id }), ['بائع'])
  assert.deepEqual(found(POSITIONS, { search: 'المبيعات' }), ['بائع'])

  assert.deepEqual(
    [0, 1].map(() => toggleMaster(ctx, DEPARTMENTS, sales.id).is_active),
    [0, 1],
  )
  assert.equal(db.all("SELECT 1 FROM audit_logs WHERE action LIKE 'TOGGLE%'").length, 0)
  assert.throws(() => deleteMaster(ctx, DEPARTMENTS, sales.id), {
    message: DEPARTMENTS.messages.hasPositions?.('المبيعات', 1),
  })
})
