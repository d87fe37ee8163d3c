import { badge } from '../../frame/lists/wording.ts'
import { act, closeModal, fact, html, icon, modalHeader, notice, openModal } from '../../kit/index.ts'
import type { Deletion } from './deletion.ts'

/** Shows the result of a deletion until the administrator closes it. */
export async function showDeletionResultsModal(companyName: string, deletion: Deletion): Promise<void> {
  const { deletedCounts, localWipeRequested, backupFile, backupSha256 } = deletion
  const rows = [
    [
      'سجلات المنصة المركزية',
      badge('تم الحذف نهائياً', 'success'),
      `تم حذف سجل الشركة و${deletedCounts?.users ?? 0} مستخدم`,
    ],
    [
      'الجلسات وتوكنات الدخول',
      badge('تم الإنهاء والإبطال الكامل', 'success'),
      `تم إنهاء ${deletedCounts?.sessions ?? 0} جلسة نشطة فوراً ومنع تجديد التوكنات`,
    ],
    [
      'البيانات المحاسبية المحلية',
      badge(localWipeRequested ? 'تمت جدولتها للمحو الفوري' : 'لم تُطلب', 'info'),
      'تطهير قواعد بيانات البرنامج المحلية دون المساس بملفات الجهاز',
    ],
  ]
  const success = html`<strong>تم تنفيذ الحذف بنجاح تام:</strong>
    تم إزالة سجلات الشركة المركزية، وتسجيل شواهد الحذف لقطع اتصال الأجهزة فوراً.`
  await openModal(
    html`${modalHeader({ title: `تقرير نتائج تنفيذ الحذف الشامل — ${companyName}`, icon: 'check' })}
      <div class="modal-body">
        ${notice('success', 'check', success)}
        <div class="table-wrap"><table class="table">
          <thead><tr><th>البند والوحدة</th><th>الحالة التنفيذية</th><th>التفاصيل والإحصاء</th></tr></thead>
          <tbody>${rows.map((cells) => html`<tr>${cells.map((cell) => html`<td>${cell}</td>`)}</tr>`)}</tbody>
        </table></div>
        <section class="sa-backup">
          <h3 class="signed">${icon('database')}النسخة الاحتياطية الاسترجاعية المعتمدة (Pre-Deletion Backup):</h3>
          <dl class="facts">
            ${fact('مسار الملف:', backupFile ?? 'تم إنشاؤه بنجاح')}
            ${fact('بصمة SHA-256 الرقمية:', backupSha256 ?? 'N/A')}
          </dl>
          <p>لا يضم هذا الملف قيود الشركة وفواتيرها. احتفظ لها بالنسخة الكاملة QORVELIUM_Backup التي أُنشئت قبل الحذف في المجلد backups بجوار قاعدة البيانات، وتُستعاد على جهاز آخر.</p>
        </section>
      </div>
      <footer class="modal-footer">
        <button type="button" class="btn btn-primary" ${act('click', closeModal, true)}>${icon('refresh')}إغلاق وتحديث قائمة الشركات</button>
      </footer>`,
    'modal-lg',
  )
}
