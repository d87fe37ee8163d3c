import { FORM_ANSWERS } from '../baseSchema.ts'
import { ensureTable } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v65: Migration = {
  version: 65,
  name: '065_answers_to_forms',
  description: 'Answers to forms, so that one that is sent again is not carried out twice',
  up: (connection) => ensureTable(connection, FORM_ANSWERS),
}
