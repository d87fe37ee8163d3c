import { registerDocumentKinds } from '../ledger/documentKinds.ts'

registerDocumentKinds(
  {
    name: 'مسير الرواتب',
    table: 'payroll_runs',
    number: 'code',
    entries: ['PAYROLL_RUN', 'PAYROLL_SETTLEMENT', 'PAYROLL_REVERSAL', 'PAYROLL_SETTLEMENT_REVERSAL'],
    list: 'automated',
  },
  {
    name: 'راتب الموظف',
    table: 'payroll_records',
    entries: ['PAYROLL'],
    list: 'automated',
    undoneBy: 'ADJUSTMENT',
  },
  {
    name: 'سلفة الموظف',
    table: 'employee_advances',
    number: 'code',
    entries: ['EMPLOYEE_ADVANCE_DISBURSEMENT', 'EMPLOYEE_ADVANCE_DISBURSEMENT_REVERSAL'],
    list: 'automated',
  },
)
