import type { Migration } from './registry.ts'

export const v46: Migration = {
  version: 46,
  name: '046_fix_employee_subaccount_numbering_under_235',
  description: '',
  up() {},
}
