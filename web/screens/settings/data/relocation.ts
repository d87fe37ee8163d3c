/** The tab that moves the data folder to another disk. */
import type { RelocationResult } from '../../../../src/db/relocation.ts'
import { act, bridge, field, type Html, html, icon, notice, showToast } from '../../../kit/index.ts'
import { runBusy } from './longWork.ts'
import { pathText, pickFolder } from './paths.ts'
import { confirmAction } from './question.ts'
import { reloadButton } from './restore.ts'
import { storageClient } from './storageClient.ts'

const FIELD = 'unified-target-migration-path'

export const SAFETY_STEPS = notice(
  'info',
  'shield',
  html`<strong>إجراءات الأمان المطبقة آلياً:</strong><ul>
    <li>إنشاء لقطة أمان احتياطية فورية قبل أي تعديل.</li>
    <li>نسخ كافة قواعد البيانات والمرفقات إلى المسار الجديد.</li>
    <li>مطابقة الشفرة الرياضية (SHA-256 Checksum) قبل تفعيل المسار.</li>
    <li>الاحتفاظ بالمجلد القديم كنسخة أمان دون حذفه.</li>
  </ul>`,
)

/** The field for the new folder. Only the desktop program offers a dialog to choose one. */
export function targetField(id: string, pick: () => unknown, value = ''): Html {
  const text = {
    id,
    label: 'المسار الجديد المطلوب لنقل البيانات إليه',
    hint: 'تنبيه: تجنب اختيار مجلد داخل Program Files لضمان الأمان والصلاحيات.',
    required: true,
  }
  return field(
    text,
    html`<div class="target-folder"><input type="text" class="input code" autocomplete="off" id="${id}" value="${value}" dir="ltr"
      placeholder="مثال: D:\\QORVELIUM Data">${bridge()?.selectDataDirectory && html`<button type="button" class="btn" ${act('click', pick)}>${icon('folder')}تصفح...</button>`}</div>`,
  )
}

export const relocationPane = (): Html => html`<section class="card">
  <header class="card-header"><h2 class="card-title">نقل البيانات إلى قرص آخر</h2></header>
  <div class="card-body long-work">
    ${SAFETY_STEPS}
    ${targetField(FIELD, pickUnifiedFolderForMigration)}
    <button type="button" class="btn btn-primary" id="btn-execute-unified-migration" ${act('click', executeUnifiedStorageMigration)}
      >بدء النقل والتحقق الآمن</button>
    <div id="unified-migration-status-box" role="status" hidden></div>
  </div>
</section>`

const input = () => document.getElementById(FIELD) as HTMLInputElement | null

export async function pickUnifiedFolderForMigration(): Promise<void> {
  const field = input()
  if (field) await pickFolder(field)
}

/** The trimmed path of the field. Shows a warning if it is empty. */
export function targetIn(field: HTMLInputElement | null): string {
  const target = field?.value.trim() ?? ''
  if (!target) showToast('يرجى تحديد مسار المجلد الجديد.', 'warning')
  return target
}

export async function executeUnifiedStorageMigration(): Promise<void> {
  const button = document.getElementById('btn-execute-unified-migration')
  const box = document.getElementById('unified-migration-status-box')
  const target = targetIn(input())
  if (
    !target ||
    !box ||
    !(button instanceof HTMLButtonElement) ||
    !(await confirmAction(questionFor(target)))
  )
    return
  await runBusy({
    button,
    busyLabel: 'جاري النقل والتحقق من البصمة الرقمية...',
    box,
    meanwhile:
      'جاري إنشاء لقطة الأمان الاحتياطية ونسخ الملفات والتحقق من التشفير... يرجى الانتظار وعدم إغلاق البرنامج.',
    work: () => storageClient.migrate(target),
    done: { toast: 'تم نقل موقع تخزين البيانات بنجاح تام!', text: resultText },
    failed: {
      title: 'فشلت عملية النقل:',
      reason: 'فشلت عملية النقل.',
      reassurance: 'تم الاحتفاظ ببياناتك في المسار الحالي دون أي تغيير أو ضرر.',
    },
  })
}

const questionFor = (target: string) => ({
  title: 'تأكيد نقل موقع تخزين البيانات:',
  icon: 'warning' as const,
  text: 'أنت على وشك نقل كامل ملفات قاعدة البيانات والنسخ الاحتياطية والمستندات إلى:',
  more: html`<p>${pathText(`"${target}"`)}</p>
    ${notice('info', 'shield', html`سيقوم النظام تلقائياً بإنشاء لقطة أمان احتياطية والتحقق من البصمة الرقمية (SHA-256 Checksum) قبل التبديل.`)}
    <p><strong>هل تريد المتابعة وبدء عملية النقل الآن؟</strong></p>`,
  label: 'بدء النقل',
})

const resultText = ({ newPath, verifiedChecksum }: RelocationResult): Html => html`
  <strong>تم نقل موقع تخزين البيانات والتحقق بنجاح تام!</strong>
  <p>المسار الجديد النشط: ${pathText(newPath)}</p>
  <p>بصمة التحقق الرقمية الموثقة (SHA-256): ${pathText(`${verifiedChecksum?.slice(0, 24) ?? ''}...`)}</p>
  ${reloadButton('تحديث وتطبيق المسار الجديد')}`
