import type { Migration } from './registry.ts'

export const v57: Migration = {
  version: 57,
  name: '057_signed_local_wipe_queue_and_commands',
  description: '',
  up() {},
}
