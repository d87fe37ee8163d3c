import { registerDocumentKinds } from '../documentKinds.ts'

const BY_HAND = { isByHand: true, movesParties: true }

registerDocumentKinds(
  { name: 'قيد اليومية', entries: ['MANUAL'], list: 'manual', ...BY_HAND },
  {
    name: 'القيد الافتتاحي',
    entries: ['OPENING'],
    list: 'openings',
    ...BY_HAND,
    // The openings of new products name them.
    opensYear: "COALESCE(je.reference_id, '') = ''",
  },
  { name: 'قيد التسوية', entries: ['ADJUSTMENT'], list: 'adjustments', ...BY_HAND },
  // Takes the result of a year into equity. The daily journal leaves it out, as the statements do.
  { name: 'قيد الإقفال', entries: ['CLOSING'], list: 'automated', ...BY_HAND },
  { name: 'القيد العكسي', entries: ['REVERSAL'] },
  // Written by earlier versions only.
  { name: 'قيد اليومية', entries: ['GENERAL', 'MANUAL_JOURNAL'], list: 'manual' },
)
