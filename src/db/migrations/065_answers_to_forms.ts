import { FORM_ANSWERS } from '../baseSchema.ts'
import { ensureTable } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v65: Migration = {
  version: 65,
  name: '065_answers_to_forms',
  description: 'Stored answers to forms, so that a form that is sent twice is processed once',
  up: (connection) => ensureTable(connection, FORM_ANSWERS),
}
