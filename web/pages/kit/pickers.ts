import { accepted, createPicker, type Picker, type PickerOption } from '../../kit/index.ts'

const ACCOUNTS: PickerOption[] = [
  { id: 'a1', code: '1110', name: 'الصندوق الرئيسي', note: 'الأصول المتداولة' },
  { id: 'a2', code: '1121', name: 'البنك - الحساب الجاري', note: 'الأصول المتداولة' },
  { id: 'a3', code: '1130', name: 'ذمم العملاء التجاريين', note: 'الأصول المتداولة' },
  { id: 'a4', code: '1140', name: 'أوراق القبض', note: 'الأصول المتداولة' },
  { id: 'a5', code: '2110', name: 'ذمم الموردين', note: 'الخصوم المتداولة' },
  { id: 'a6', code: '2310', name: 'ضريبة القيمة المضافة المستحقة', note: 'الخصوم المتداولة' },
  { id: 'a7', code: '4110', name: 'مبيعات البضائع', note: 'الإيرادات' },
  { id: 'a8', code: '5210', name: 'الرواتب والأجور', note: 'المصروفات الإدارية' },
]

const PRODUCTS: PickerOption[] = [
  { id: 'p1', code: '6281007043120', name: 'أرز بسمتي هندي درجة أولى 10 كجم', figures: 'المتاح 1,240 كيسًا' },
  { id: 'p2', code: '6281007043137', name: 'أرز مصري 5 كجم', figures: 'المتاح 86 كيسًا' },
  { id: 'p3', code: '6281007051224', name: 'زيت دوار الشمس 1.5 لتر', figures: 'نفد من هذا المخزن' },
]

/** A picker for a list that the page has already loaded. */
export function accountPicker(id: string): Picker<PickerOption> {
  return createPicker({
    id,
    placeholder: 'اسم الحساب أو رقمه',
    rows: ACCOUNTS,
    show: (account) => account,
  })
}

/** A picker whose rows are loaded from the server for each typed text. */
export function productPicker(id: string): Picker<PickerOption> {
  return createPicker({
    id,
    placeholder: 'اسم الصنف أو الباركود',
    rows: async () => accepted(PRODUCTS),
    show: (product) => product,
    chosen: PRODUCTS[0],
  })
}
