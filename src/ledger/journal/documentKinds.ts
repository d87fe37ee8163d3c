import { registerDocumentKinds } from '../documentKinds.ts'

const BY_HAND = { isByHand: true, updatesPartyBalances: true }

registerDocumentKinds(
  { name: 'قيد اليومية', entries: ['MANUAL'], list: 'manual', ...BY_HAND },
  {
    name: 'القيد الافتتاحي',
    entries: ['OPENING'],
    list: 'openings',
    ...BY_HAND,
    // Opening entries of new products have a reference id. They repeat no earlier balance.
    opensYear: "COALESCE(je.reference_id, '') = ''",
  },
  { name: 'قيد التسوية', entries: ['ADJUSTMENT'], list: 'adjustments', ...BY_HAND },
  // Transfers the result of a year to equity. The daily journal and the statements leave it out.
  { name: 'قيد الإقفال', entries: ['CLOSING'], list: 'automated', ...BY_HAND },
  { name: 'القيد العكسي', entries: ['REVERSAL'] },
  // Written by earlier versions only.
  { name: 'قيد اليومية', entries: ['GENERAL', 'MANUAL_JOURNAL'], list: 'manual' },
)
