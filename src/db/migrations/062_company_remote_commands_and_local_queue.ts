import type { Migration } from './registry.ts'

export const v62: Migration = {
  version: 62,
  name: '062_company_remote_commands_and_local_queue',
  description: '',
  up() {},
}
