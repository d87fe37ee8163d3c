import { type Html, inputField, plainBidi } from '../../kit/index.ts'
import { session } from '../../shell/session.ts'

/**
 * Lets the user choose the day on which a document of an earlier year is undone, because only people may know whether
 * this year's opening balances contain it. The server chooses the day if the field is empty.
 */
export const cancellationDayField = (documentDate: string): Html | false =>
  documentDate < (session.currentEffectiveFiscalYear?.start_date ?? '') &&
  inputField({
    id: 'date',
    label: 'تاريخ إلغاء المستند',
    type: 'date',
    hint: plainBidi(
      `المستند من سنة سابقة (${documentDate}). اتركه فارغاً ليُحدد تلقائياً. تاريخ في سنة المستند يعني أن الأرصدة الافتتاحية لهذه السنة لا تشمله، وتاريخ اليوم يعني أنها تشمله.`,
    ),
  })
