/*
 * Turns one audit row into one Arabic sentence. `formatAuditDescription` normalises the action,
 * lets `factsOf` gather the name, code and recorded values, and looks the action up in
 * `SENTENCES`. An action without an entry goes to `generalSentence`, which composes a text from
 * the translated action, record type or module. The table is filled once, while the module loads,
 * by small builders such as `onDocument` and `onOrder` that return functions of the facts.
 * Fragments such as `codePart` bring their own leading blank and are empty if unknown, so
 * templates can append them directly.
 */
import { fieldsOf, firstOf, type Values } from './values.ts'
import { normalizeAction, translateAction, translateEntity, translateModule } from './vocabulary.ts'
import { arabicNumber } from './wording.ts'

/** The facts of an audit row that sentences can mention. Unknown ones are empty. */
interface Facts {
  name: string
  code: string
  /** The code in brackets, to end a sentence with. */
  codePart: string
  /** The user who acted. */
  userName: string
  /**
   * The new values, or an empty object if the row records none, so that sentences can read fields
   * without a check.
   */
  after: Values
  /** Finds a value by any of its names, in the new values before the old ones. */
  value(names: string): string
}

/**
 * Runs only when a row is described. It gets empty texts rather than undefined for an unknown name
 * or code, so a template never prints "undefined" for them.
 */
type Sentence = (facts: Facts) => string

/**
 * The code wins, then the names special to the document, then a dash. For a sales return with only
 * `return_code` SR-1, `code` is empty and the lookup supplies SR-1. Invoices need not list
 * `invoice_number`, because `factsOf` already tries it for `code`.
 */
const documentNumber = ({ code, value }: Facts, names: string): string => code || value(names) || '-'

/** Sentences about a document. They differ only in the verb. */
const onDocument = (
  label: string,
  numberNames: string,
  verbs: Record<string, string>,
): Record<string, Sentence> =>
  Object.fromEntries(
    Object.entries(verbs).map(([actions, verb]) => [
      actions,
      (facts) => `تم ${`${verb} ${label}`.trim()} رقم "${documentNumber(facts, numberNames)}".`,
    ]),
  )

/** Sentences about creating, changing and deleting a master record. */
const onRecord = (entity: string, newOne: string, theOne: string): Record<string, Sentence> => ({
  // The key holds two actions separated by a blank, which are split when `SENTENCES` is built.
  // Without a name, the noun stands in for it: a bare `ADD_PRODUCT` gives "إضافة صنف جديد: صنف
  // جديد."
  [`CREATE_${entity} ADD_${entity}`]: ({ name, codePart }) =>
    `إضافة ${newOne}: ${name || newOne}${codePart}.`,
  [`UPDATE_${entity} EDIT_${entity}`]: ({ name, codePart }) => `تعديل بيانات ${theOne}: ${name}${codePart}.`,
  [`DELETE_${entity}`]: ({ name, codePart }) => `حذف ${theOne}: ${name}${codePart}.`,
})

/**
 * Asks for the name alone, so that the cost sentence can pass a product name from the new values
 * instead of complete facts.
 */
const onProduct = ({ name }: Pick<Facts, 'name'>): string => (name ? `للمنتج "${name}"` : '')

/** A sentence about a production order. `end` follows the order number. */
const onOrder =
  (start: string, end: string | Sentence = ''): Sentence =>
  (facts) => {
    // The order number in the values comes first and the code second, the reverse of
    // `documentNumber`. A row with only `business_code` PRD-1 still gets its number from the
    // second choice.
    const number = facts.value('orderNumber order_number') || facts.code || facts.name || '-'
    return `تم ${start} رقم "${number}"${typeof end === 'string' ? end : end(facts)}.`
  }

/** Appends a number, unless it is missing or 0. */
const withNumber =
  (words: string, name: string, write: (value: string) => string = arabicNumber): Sentence =>
  ({ after }) => {
    // Looks only at the new values, so a quantity that stands just in the old ones is not
    // mentioned.
    const number = firstOf(name, after)
    // The leading blank separates the words from the quoted order number and disappears together
    // with them. `targetQuantity` is written with `String`, so 1500 stays 1500 instead of taking
    // the form of `arabicNumber`.
    return number ? ` ${words} ${write(number)}` : ''
  }

/**
 * Reads the field directly and drops only undefined and null. A difference of 0 is therefore
 * reported as ٠, whereas `withNumber` would leave it out.
 */
const costDifference = ({ after: { difference } }: Facts): string =>
  difference === undefined || difference === null ? '' : ` (فرق التكلفة: ${arabicNumber(difference)})`

/** A sentence about a user; `unnamed` is used if the user is not known. */
const onUser =
  (named: string, unnamed: string): Sentence =>
  ({ name }) =>
    name ? named.replace('{user}', () => `"${name}"`) : unnamed

/** Like `onUser`, but about the user who acted if the row names no other. */
const onActor =
  (named: string, unnamed: string): Sentence =>
  (facts) =>
    onUser(named, unnamed)({ ...facts, name: facts.name || facts.userName })

function missingPermissions({ after }: Facts): string {
  // The attempted permissions count only if the required ones are missing or null.
  const keys = after.required_permissions ?? after.attempted_permissions
  // Anything but an array adds nothing. The keys a.b and c.d become " [a.b, c.d]", with the blank
  // in front because the text follows the previous word directly.
  return Array.isArray(keys) ? ` [${keys.join(', ')}]` : ''
}

/**
 * Keys must be in the normalised form, upper case with underscores. One key may list several
 * actions, and the `flatMap` at the end gives each its own entry; if an action occurred twice, the
 * later entry would win. The builders above are constants that are called while this table is
 * built, so they must stay above it.
 */
const SENTENCES: ReadonlyMap<string, Sentence> = new Map(
  Object.entries<Sentence>({
    ...onDocument('فاتورة مبيعات', 'invoiceNumber', {
      'POST_SALES_INVOICE SALES_INVOICE_TRANSFER': 'ترحيل',
      VOID_SALES_INVOICE: 'إلغاء',
      UPDATE_SALES_INVOICE: 'تعديل',
      CREATE_SALES_INVOICE: 'إنشاء',
    }),
    ...onDocument('مردود مبيعات', 'return_number return_code', {
      POST_SALES_RETURN: 'ترحيل',
      CANCEL_SALES_RETURN: 'إلغاء',
      'CREATE_SALES_RETURN SALES_RETURN': 'إنشاء',
    }),
    ...onDocument('فاتورة مشتريات', 'invoiceNumber', {
      POST_PURCHASE_INVOICE: 'ترحيل',
      VOID_PURCHASE_INVOICE: 'إلغاء',
      UPDATE_PURCHASE_INVOICE: 'تعديل',
      CREATE_PURCHASE_INVOICE: 'إنشاء',
    }),
    ...onDocument('مردود مشتريات', 'return_number', {
      POST_PURCHASE_RETURN: 'ترحيل',
      CANCEL_PURCHASE_RETURN: 'إلغاء',
      'CREATE_PURCHASE_RETURN PURCHASE_RETURN': 'إنشاء',
    }),
    ...onDocument('', 'entryNumber entry_number', {
      CREATE_OPENING_JOURNAL_ENTRY: 'إنشاء قيد افتتاحي',
      POST_OPENING_JOURNAL_ENTRY: 'ترحيل قيد افتتاحي',
      CREATE_ADJUSTMENT_JOURNAL_ENTRY: 'إنشاء قيد تسوية',
      POST_ADJUSTMENT_JOURNAL_ENTRY: 'ترحيل قيد تسوية',
      POST_JOURNAL_ENTRY: 'ترحيل قيد يومية',
      REVERSE_JOURNAL_ENTRY: 'عكس قيد يومية',
      CREATE_JOURNAL_ENTRY: 'إنشاء قيد يومية',
      UPDATE_JOURNAL_ENTRY: 'تعديل قيد يومية',
      DELETE_JOURNAL_ENTRY: 'حذف قيد يومية',
    }),
    ...onDocument('', 'voucherNumber voucher_number', {
      CREATE_CUSTOMER_RECEIPT: 'إنشاء سند قبض من عميل',
      CREATE_SUPPLIER_PAYMENT: 'إنشاء سند صرف لمورد',
    }),
    'CREATE_PAYMENT CREATE_PAYMENT_VOUCHER ADD_PAYMENT_VOUCHER': () =>
      'تم إنشاء وتوثيق سند صرف / دفع مالي بنجاح.',
    VOID_PAYMENT_VOUCHER: () => 'تم إلغاء سند صرف / دفع مالي بنجاح.',
    TRANSFER_STOCK: () => 'تم إجراء تحويل مخزني بين المستودعات ونقل الكميات المحددة بنجاح.',

    ...onRecord('CUSTOMER', 'عميل جديد', 'العميل'),
    ...onRecord('SUPPLIER', 'مورد جديد', 'المورد'),
    ...onRecord('PRODUCT', 'صنف جديد', 'الصنف'),
    // Warehouse sentences leave out the code, which `onRecord` would append: name الرئيسي with
    // code W1 yields only the name.
    CREATE_WAREHOUSE: ({ name }) => `إضافة مستودع جديد: ${name || 'مستودع جديد'}.`,
    UPDATE_WAREHOUSE: ({ name }) => `تعديل بيانات المستودع: ${name}.`,
    DELETE_WAREHOUSE: ({ name }) => `حذف المستودع: ${name}.`,
    CREATE_ACCOUNT: ({ name, codePart }) => `إضافة حساب مالي جديد: ${name}${codePart}.`,
    UPDATE_ACCOUNT: ({ name, codePart }) => `تعديل بيانات الحساب المالي: ${name}${codePart}.`,
    DELETE_ACCOUNT: ({ name, codePart }) => `حذف الحساب المالي: ${name}${codePart}.`,

    CREATE_FISCAL_YEAR: ({ name }) => `تم إنشاء سنة مالية جديدة باسم "${name || 'سنة مالية جديدة'}".`,
    UPDATE_FISCAL_YEAR: ({ name }) => `تم تعديل بيانات السنة المالية "${name}".`,
    SET_ACTIVE_FISCAL_YEAR: ({ name }) => `تم تعيين السنة المالية "${name}" كسنة مالية نشطة للمنشأة.`,
    CLOSE_FISCAL_YEAR: ({ name }) => `تم إقفال السنة المالية "${name}".`,
    REOPEN_FISCAL_YEAR: ({ name }) => `تم إعادة فتح السنة المالية "${name}".`,
    CLOSE_ACCOUNTING_PERIOD: ({ name }) => `تم إقفال الفترة المحاسبية "${name}".`,
    REOPEN_ACCOUNTING_PERIOD: ({ name }) => `تم إعادة فتح الفترة المحاسبية "${name}".`,
    // Rows of earlier versions do not record the number of periods: it was always twelve.
    GENERATE_ACCOUNTING_PERIODS: ({ after }) =>
      `تم إنشاء ${firstOf('count periodsCount', after) ?? 12} فترة محاسبية دورية للسنة المالية بنجاح.`,

    'BOM_COST_SYNC BOM_COST_SYNCHRONIZED': (facts) => {
      // A `productName` in the new values wins over the name of the record.
      const product = onProduct({ name: firstOf('productName', facts.after) ?? facts.name })
      return `تم تحديث ومزامنة تكاليف قائمة المواد وشجرة المنتج ${product}${costDifference(facts)} بنجاح.`
    },
    'CREATE_BOM BOM_CREATE': (facts) =>
      `تم إنشاء قائمة مواد (BOM) جديدة ${onProduct(facts)}${facts.codePart}.`,
    'UPDATE_BOM BOM_UPDATE': (facts) =>
      `تم تعديل وتحديث قائمة المواد (BOM) ${onProduct(facts)}${facts.codePart}.`,
    BOM_STATUS_CHANGE: ({ after: { is_active }, code }) => {
      // The comparison is strict: the number 1 and true select the first verb. Everything else
      // selects the second, including 0, a missing field and the text "1".
      const state = is_active === 1 || is_active === true ? 'تفعيل' : 'تعطيل'
      return `تم ${state} قائمة المواد (BOM) ${code && `كود "${code}"`}.`
    },
    PROD_ORDER_CREATE: onOrder(
      'إنشاء أمر إنتاج وتصنيع',
      withNumber('بكمية مستهدفة', 'targetQuantity', String),
    ),
    PROD_ORDER_UPDATE: onOrder('تعديل بيانات أمر الإنتاج'),
    PROD_ORDER_RELEASE: onOrder('إطلاق أمر الإنتاج', ' للتشغيل وخط الإنتاج'),
    PROD_ORDER_START: onOrder('بدء تشغيل وتنفيذ أمر الإنتاج'),
    PROD_ORDER_COMPLETE: onOrder('اكتمال وإتمام تصنيع أمر الإنتاج', ' بنجاح'),
    PROD_ORDER_CLOSE: onOrder('إقفال أمر الإنتاج والتصنيع', ' وتسوية التكاليف'),
    PROD_ORDER_CANCEL: onOrder('إلغاء أمر الإنتاج'),
    PROD_MATERIAL_ISSUE: onOrder(
      'صرف مواد خام للتشغيل لأمر الإنتاج',
      withNumber('بقيمة تكلفة', 'totalIssuedCost'),
    ),
    PROD_MATERIAL_RETURN: onOrder('إرجاع مواد خام من التشغيل لأمر الإنتاج'),
    PROD_MATERIAL_REVERSAL: onOrder('عكس صرف مواد خام لأمر الإنتاج'),
    PROD_FG_RECEIPT: onOrder('استلام منتج تام الصنع من أمر الإنتاج', withNumber('بكمية', 'quantity')),
    PROD_FG_REVERSAL: onOrder('عكس استلام منتج تام من أمر الإنتاج', withNumber('بكمية', 'quantity')),
    PROD_SCRAP_RECORD: onOrder('تسجيل وتوثيق توالف وهالك تصنيع لأمر الإنتاج'),
    'PROD_CONVERSION_COST PROD_COST_ALLOCATION': onOrder('تسجيل وتحميل تكاليف تشغيل وتحويل لأمر الإنتاج'),

    'LOGIN USER_LOGIN': onActor('تم تسجيل الدخول بنجاح للمستخدم {user}.', 'تسجيل دخول ناجح إلى النظام.'),
    'LOGOUT USER_LOGOUT': onActor('تم تسجيل الخروج للمستخدم {user}.', 'تسجيل خروج من النظام.'),
    'PASSWORD_RESET PASSWORD_CHANGE SUPER_ADMIN_PASSWORD_CHANGE CHANGE_PASSWORD UPDATE_PASSWORD': onActor(
      'تم تحديث كلمة المرور للمستخدم {user}.',
      'تم تغيير كلمة المرور وتأمين الحساب بنجاح.',
    ),
    'ACTIVATE_USER USER_ACTIVATED': onUser(
      'تم تفعيل حساب المستخدم {user} بنجاح.',
      'تم تفعيل حساب المستخدم بنجاح.',
    ),
    'DEACTIVATE_USER USER_DEACTIVATED': onUser('تم تعطيل حساب المستخدم {user}.', 'تم تعطيل حساب المستخدم.'),
    'CREATE_USER USER_CREATED': onUser(
      'تم إنشاء حساب مستخدم جديد باسم {user}.',
      'تم إنشاء حساب مستخدم جديد.',
    ),
    RESET_USER_PASSWORD: onUser(
      'تم تعيين كلمة مرور جديدة للمستخدم {user}.',
      'تم تعيين كلمة مرور جديدة لمستخدم.',
    ),
    'UPDATE_USER USER_UPDATED': onUser('تم تحديث بيانات المستخدم {user}.', 'تم تحديث بيانات المستخدم.'),
    'DELETE_USER USER_DELETED': onUser('تم حذف حساب المستخدم {user}.', 'تم حذف حساب المستخدم.'),
    // Because this action has its own entry, the failure branch of `generalSentence` is not
    // reached for it. The wording itself has to say that the request was refused.
    UNAUTHORIZED_ATTEMPT: (facts) =>
      `محاولة وصول غير مصرح بها لعملية محمية بالنظام${missingPermissions(facts)}. تم رفض الطلب وتسجيل المحاولة رقابياً.`,
    // Only a recorded false reads as switching off; a row without `enabled` reads as switching on.
    UPDATE_TX_SECURITY_CONFIG: ({ after }) =>
      `تم تحديث و${after.enabled === false ? 'تعطيل' : 'تفعيل'} إعدادات الأمان والرقابة المالية ومكافحة التلاعب بالسجلات.`,
    'UPDATE_COMPANY_SETTINGS COMPANY_SETTINGS_UPDATED': () =>
      'تم تحديث وتعديل إعدادات وسياسات المنشأة بنجاح.',
    FIRST_RUN_WIZARD_COMPLETED: () => 'تم إكمال معالج الإعداد الأولي للمنظومة وتفعيل بيانات المنشأة بنجاح.',
  }).flatMap(([actions, sentence]) => actions.split(' ').map((action) => [action, sentence])),
)

export function formatAuditDescription(row: Values | null | undefined): string {
  if (!row) return 'عملية نظام موثقة بنجاح.'
  // The lookup depends on this step: "post-sales invoice" finds its sentence only as
  // `POST_SALES_INVOICE`.
  const action = normalizeAction(firstOf('action', row))
  const facts = factsOf(row)
  return SENTENCES.get(action)?.(facts) ?? generalSentence(action, row, facts)
}

/**
 * What the row itself says about the record wins over the recorded values, and `||` lets an empty
 * text fall through as well. The value columns are accepted in both spellings, and values without
 * readable fields count as empty.
 */
function factsOf(row: Values): Facts {
  const before = fieldsOf(row.old_values ?? row.oldValues) ?? {}
  const after = fieldsOf(row.new_values ?? row.newValues) ?? {}
  // The order of the arguments makes new values win over old ones. A deletion that records only
  // old values still finds its name there.
  const value = (names: string) => firstOf(names, after, before) ?? ''
  const code = firstOf('business_code', row) || value('code invoice_number')
  return {
    name: firstOf('resolved_entity_name', row) || value('name'),
    code,
    codePart: code && ` (كود: ${code})`,
    userName: firstOf('user_name', row) ?? '',
    after,
    value,
  }
}

/**
 * Chooses among three texts: failure, success on a known record, and success with only the module
 * to mention. An approved customer الأمل gives the second, an approved leave request without name
 * or code the third.
 */
function generalSentence(action: string, row: Values, { name, code, codePart }: Facts): string {
  const type = firstOf('entity_type entityType', row)
  const label = translateAction(action, type)
  const noun = translateEntity(type)
  const isNamed = Boolean(name || code)
  // With a code but no name, the empty slot leaves two blanks before the bracket, and the tests
  // expect exactly that.
  const record = `${noun} ${name && `"${name}"`}${codePart}`
  // A failed action must not read as if it had been carried out.
  if (isFailure(action)) return `${label}${isNamed ? `: ${record}` : ''}.`
  if (isNamed) return `تمت عملية ${label} على ${record} بنجاح.`
  return `تم تنفيذ ${label} في ${translateModule(firstOf('module module_label', row))} بنجاح.`
}

/** Like `formatAuditDescription`, for callers without a complete row. */
export const summarizeChanges = (
  action: string,
  entityType: string,
  oldValues?: unknown,
  newValues?: unknown,
): string =>
  formatAuditDescription({ action, entity_type: entityType, old_values: oldValues, new_values: newValues })

/**
 * Matches anywhere in the action, so `MANAGER_AUTH_FAILED` counts as a failure. The pattern is in
 * upper case and has no flag to ignore case. A missing action becomes the text "undefined", which
 * does not match.
 */
export const isFailure = (action: unknown): boolean => /FAIL|UNAUTHORIZED|BLOCKED/.test(String(action))
