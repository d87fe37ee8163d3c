import { registerDocumentKinds } from '../documentKinds.ts'

const MANUAL_ENTRY = { isManualEntry: true, updatesPartyBalances: true }

registerDocumentKinds(
  { name: 'قيد اليومية', entries: ['MANUAL'], list: 'manual', ...MANUAL_ENTRY },
  {
    name: 'القيد الافتتاحي',
    entries: ['OPENING'],
    list: 'openings',
    ...MANUAL_ENTRY,
    // Opening entries of new products have a reference id. They repeat no earlier balance.
    opensYear: "COALESCE(je.reference_id, '') = ''",
  },
  { name: 'قيد التسوية', entries: ['ADJUSTMENT'], list: 'adjustments', ...MANUAL_ENTRY },
  // Transfers the result of a year to equity. The daily journal and the statements leave it out.
  { name: 'قيد الإقفال', entries: ['CLOSING'], list: 'automated', ...MANUAL_ENTRY },
  { name: 'القيد العكسي', entries: ['REVERSAL'] },
  // Written by earlier versions only.
  { name: 'قيد اليومية', entries: ['GENERAL', 'MANUAL_JOURNAL'], list: 'manual' },
)
