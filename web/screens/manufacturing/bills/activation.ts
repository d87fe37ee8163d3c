/** Activates or deactivates a bill, after a manager's consent. */
import type { toggleBomActive } from '../../../../src/manufacturing/bills/maintenance.ts'
import { promptBomAdminPassword } from '../../../frame/index.ts'
import { callApi, runUnlessBusy, showToast } from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { tabAfterAction } from '../../../shell/router.ts'
import { withRight } from '../../../shell/session.ts'
import { type ManufacturingTab, manufacturingChanged } from '../changes.ts'
import { listedBom } from './register.ts'

const handleToggleBomActive = (id: string): Promise<void> =>
  runUnlessBusy(id, async () => {
    const { name = id, is_active = 1 } = listedBom(id) ?? {}
    const consent = is_active
      ? await promptBomAdminPassword(
          'تأكيد تعطيل وصفة الإنتاج (BOM)',
          `تعطيل شجرة المنتج "${name}" يتطلب إدخال كلمة مرور مدير النظام المعتمدة.`,
          'تأكيد تعطيل الوصفة',
        )
      : await promptBomAdminPassword(
          'تأكيد تفعيل وصفة الإنتاج (BOM)',
          `إعادة تفعيل شجرة المنتج "${name}" للتشغيل يتطلب إدخال كلمة مرور مدير النظام المعتمدة.`,
          'تأكيد تفعيل الوصفة',
        )
    if (!consent) return
    const next = tabAfterAction<ManufacturingTab>('boms')
    const { password } = consent
    const approval = password ? { adminApproval: { password, action: 'TOGGLE_BOM_ACTIVE' }, password } : {}
    const path = `tenant/boms/${encodeURIComponent(id)}/toggle-active`
    const answer = await callApi<ReturnType<typeof toggleBomActive>>('PUT', path, approval)
    if (!answer.ok) return showToast(answer.message || 'فشل تحديث الحالة.', 'error')
    showToast(answer.message || 'تم تحديث حالة الوصفة بنجاح.', 'success')
    await manufacturingChanged(next())
  })

export const members = addMembers(withRight('manufacturing.bom.edit', { handleToggleBomActive }))
