/** The words for warehouse documents in their own view and on paper, which are longer than those of the lists. */
import type { DocumentType } from '../../../../src/stock/documents/kinds.ts'
import type { Word, Words } from '../../../frame/index.ts'

export const KIND_WORDS: Words & Record<DocumentType, Word> = {
  RECEIPT: {
    text: 'إذن استلام وارد',
    print: 'إذن استلام مخزني وارد (Warehouse Receipt)',
    tone: 'success',
  },
  ISSUE: { text: 'إذن صرف صادر', print: 'إذن صرف مخزني صادر (Warehouse Issue)', tone: 'warning' },
  TRANSFER: {
    text: 'تحويل بين المستودعات',
    print: 'سند تحويل مخزني (Warehouse Transfer)',
    tone: 'info',
  },
  ADJUSTMENT: { text: 'تسوية جردية', print: 'سند تسوية جردية (Stock Adjustment)', tone: 'quiet' },
  COUNT: { text: 'جرد مخزني فعلي', print: 'كشف جرد مخزني فعلي (Stock Count)', tone: 'info' },
  PROD_ISSUE: { text: 'صرف للإنتاج والتصنيع', print: 'إذن صرف للإنتاج والتصنيع', tone: 'warning' },
  FG_RECEIPT: { text: 'استلام منتج تام', print: 'إذن استلام إنتاج تام', tone: 'success' },
  PROD_RETURN: { text: 'مرتجع مواد تصنيع', print: 'إذن مرتجع تشغيل', tone: 'info' },
  other: { print: 'سند مخزني', tone: 'quiet' },
}

export const STATE_WORDS: Words = {
  DRAFT: { text: 'مسودة غير مرحلة', print: 'مسودة', tone: 'quiet' },
  APPROVED: { text: 'معتمد', tone: 'info' },
  POSTED: { text: 'مرحل ومقيد بالدفاتر', print: 'مرحل ومقيد', tone: 'success' },
  CANCELLED: { text: 'معكوس / ملغي', print: 'ملغي ومسترجع', tone: 'danger' },
  other: { print: 'مسودة' },
}
