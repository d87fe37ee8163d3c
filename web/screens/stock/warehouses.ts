/** The dialogs that add, edit, activate, deactivate and delete warehouses. */
import type { WarehouseAnswer } from '../../../src/stock/warehouses/warehouses.ts'
import {
  approvalField,
  callApi,
  changesTo,
  html,
  inputField,
  notice,
  openForm,
  refusedField,
  showToast,
} from '../../kit/index.ts'
import { addMembers } from '../../shell/modules.ts'
import { withRight } from '../../shell/session.ts'
import { assertFiscalYearModifiable } from '../fiscal/model.ts'
import { stockChanged } from './changes.ts'

interface Fields {
  code: string
  name: string
  branch_name: string
  location: string
  is_default: boolean
}

type Approved<T> = T & { managerPassword: string }

const PATH = 'tenant/warehouses'

/** The server reads the password under each of these names. */
const approval = (password: string) => ({ txPassword: password, managerPassword: password, password })

const fieldsOf = (warehouse?: WarehouseAnswer) => {
  const hint = (text: string) => html`placeholder="${text}"`
  return html`<div class="form-grid">
    ${inputField({ id: 'code', label: 'كود المستودع', type: 'code', required: true, value: warehouse?.code, more: hint('مثال: WH-02 أو CAIRO-01') })}
    ${inputField({ id: 'name', label: 'اسم المستودع', required: true, value: warehouse?.name, more: html`${hint('مثال: مستودع العاشر من رمضان')} ${!warehouse && html`autofocus`}` })}
    ${inputField({ id: 'branch_name', label: 'الفرع التابع له', value: warehouse ? warehouse.branch_name : 'المركز الرئيسي', more: hint('المركز الرئيسي / فرع القاهرة') })}
    ${inputField({ id: 'location', label: 'الموقع / العنوان', value: warehouse?.location, more: hint('المنطقة الصناعية B3') })}
    <label class="check field-wide"><input type="checkbox" name="is_default" ${warehouse?.is_default ? html`checked` : ''}>
      تعيين كمستودع افتراضي للشركة</label>
  </div>`
}

const trimmed = ({ code, name, branch_name, location, is_default }: Fields): Fields => ({
  code: code.trim(),
  name: name.trim(),
  branch_name: branch_name.trim(),
  location: location.trim(),
  is_default,
})

async function openAddWarehouseModal(): Promise<WarehouseAnswer | undefined> {
  if (!assertFiscalYearModifiable()) return undefined
  const saved = await openForm<Fields, WarehouseAnswer>({
    title: 'إضافة مستودع جديد (Multi-Warehouse)',
    icon: 'plus',
    body: html`${fieldsOf()}${notice(
      'info',
      'accounting',
      html`<b>الربط المحاسبي التلقائي:</b> يتم إنشاء وربط حساب فرعي مخصص للمستودع تلقائياً ضمن حساب مراقبة المخزون (<b>123 — المخزون</b>) بتسلسل الحسابات (123000 وما يليه).`,
    )}`,
    submit: { label: 'حفظ المستودع', busy: 'جاري الحفظ...' },
    onSubmit: (fields) => callApi<WarehouseAnswer>('POST', PATH, trimmed(fields)),
    done: 'تمت إضافة المستودع بنجاح.',
  })
  if (saved) await stockChanged('warehouses')
  return saved?.data
}

async function openEditWarehouseModal(id: string): Promise<void> {
  const answer = await callApi<WarehouseAnswer | null>('GET', `${PATH}/${id}`)
  if (!answer.ok && !answer.status) return showToast(answer.message, 'error')
  if (!answer.ok || !answer.data) return showToast('المستودع غير موجود.', 'error')
  const warehouse = answer.data
  const { account_code, account_name } = warehouse
  const saved = await openForm<Approved<Fields>, WarehouseAnswer>({
    title: `تعديل بيانات المستودع (${warehouse.code})`,
    icon: 'edit',
    body: html`${fieldsOf(warehouse)}
      ${notice(
        'info',
        'accounting',
        html`<b>الحساب المحاسبي المرتبط:</b> ${account_code ? `${account_code} — ${account_name || 'مخزون المستودع'}` : 'حساب فرعي تحت 123 — المخزون'}`,
      )}
      ${approvalField({
        label: 'كلمة مرور المدير لحماية التعديل (إذا تم تفعيل الحماية)',
        required: false,
        more: html`placeholder="أدخل كلمة مرور حماية العمليات للمتابعة..."`,
      })}`,
    submit: { label: 'حفظ التعديلات', busy: 'جاري الحفظ...' },
    onSubmit: ({ managerPassword, ...fields }, drawn) => {
      const entered = trimmed(fields)
      if (!entered.code) return refusedField('code', 'كود المستودع مطلوب ولا يمكن تركه فارغاً.')
      const changes = changesTo(warehouse, trimmed(drawn), entered)
      // The server ignores an empty branch name, so the branch is removed by its id.
      const branch = changes.branch_name === '' ? { branch_id: null } : {}
      const body = { ...changes, ...branch, ...approval(managerPassword) }
      return callApi<WarehouseAnswer>('PUT', `${PATH}/${id}`, body)
    },
    done: 'تم تحديث بيانات المستودع بنجاح.',
  })
  if (saved) await stockChanged('warehouses')
}

async function openToggleWarehouseModal(id: string, isActive: boolean, name = ''): Promise<void> {
  const act = isActive ? 'تفعيل' : 'تعطيل'
  const saved = await openForm<Approved<object>, unknown>({
    title: `${act} المستودع (${name})`,
    icon: isActive ? 'play' : 'pause',
    body: html`${notice(
      isActive ? 'success' : 'warning',
      'info',
      html`${
        isActive
          ? 'إعادة تفعيل المستودع ستتيح استخدامه وإظهاره في القوائم المنسدلة للعمليات المخزنية والتحويلات وفواتير المبيعات والمشتريات.'
          : 'تعطيل المستودع سيمنع استخدامه في العمليات المخزنية الجديدة، مع الحفاظ الكامل على كافة الأرصدة والحركات والتقارير التاريخية دون أي فقدان للبيانات. ما فيه من بضاعة يبقى فيه: انقله قبل التعطيل، أو أعد تفعيل المستودع متى أردت نقله.'
      }`,
    )}
      ${approvalField({
        label: 'كلمة مرور المدير لحماية العمليات (إذا تم تفعيل الحماية)',
        required: false,
        more: html`placeholder="أدخل كلمة مرور المدير للمتابعة..."`,
      })}`,
    submit: { label: `تأكيد ${act} المستودع`, busy: 'جاري التحديث...', danger: !isActive },
    onSubmit: ({ managerPassword: password }) =>
      callApi('PATCH', `${PATH}/${id}/active`, {
        isActive,
        is_active: isActive,
        ...approval(password),
        managerApproval: { password },
      }),
    done: isActive ? 'تم تفعيل المستودع بنجاح.' : 'تم تعطيل/أرشفة المستودع بنجاح.',
  })
  if (saved) await stockChanged('warehouses')
}

async function deleteWarehouse(id: string, name: string): Promise<void> {
  const deleted = await openForm<Approved<object>, unknown>({
    title: `حذف المستودع (${name})`,
    icon: 'delete',
    body: html`${notice(
      'danger',
      'warning',
      html`<b>تحذير أمني:</b> لا يمكن حذف المستودع إذا كان يحتوي على أرصدة أو إذا كان هو المستودع الافتراضي للشركة أو يرتبط بحركات مخزنية تاريخية. إذا كان للمستودع حركات تاريخية، يرجى تعطيله/أرشفته بدلاً من حذفه للحفاظ على سلامة القيود والتقارير.`,
    )}
      ${approvalField({
        label: 'تأكيد المدير: أدخل كلمة مرور الحساب المصرح له',
        more: html`placeholder="أدخل كلمة مرور المدير للتأكيد..."`,
      })}`,
    submit: { label: 'تأكيد حذف المستودع', busy: 'جاري الحذف...', danger: true },
    onSubmit: ({ managerPassword }) => callApi('DELETE', `${PATH}/${id}`, approval(managerPassword)),
  })
  if (!deleted) return
  showToast(deleted.message || 'تم حذف المستودع بنجاح.', 'success')
  await stockChanged('warehouses')
}

export const members = addMembers(
  withRight('inventory.warehouse.create', { openAddWarehouseModal }),
  withRight('inventory.warehouse.edit', { openEditWarehouseModal, openToggleWarehouseModal }),
  withRight('inventory.warehouse.delete', { deleteWarehouse }),
)
