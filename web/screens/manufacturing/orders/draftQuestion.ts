/** Asks whether to save an order when its form is closed before saving. */
import { html, icon, render } from '../../../kit/index.ts'

interface Answers {
  save(): void
  discard(): void
}

/**
 * Opens above the form, which stays as it is until the user answers. Does nothing if the question is already
 * open.
 */
export function askAboutDraft({ save, discard }: Answers): void {
  if (document.getElementById('draft-question')) return
  const question = document.createElement('dialog')
  question.id = 'draft-question'
  question.className = 'draft-question'
  question.setAttribute('aria-labelledby', 'draft-question-title')
  render(
    question,
    html`<h2 class="modal-title" id="draft-question-title">${icon('warning')} تعديلات غير محفوظة بأمر الإنتاج</h2>
      <p>توجد بيانات وتفاصيل مدخلة في أمر الإنتاج لم يتم حفظها بعد.</p>
      <p>يرجى اختيار الإجراء المطلوب:</p>
      <ul>
        <li><b>حفظ كمسودة:</b> التحقق من البيانات وحفظ أمر الإنتاج كمسودة ثم إغلاق النموذج.</li>
        <li><b>تجاهل التعديلات:</b> إغلاق النموذج والرجوع إلى قائمة أوامر الإنتاج مع إلغاء البيانات المدخلة.</li>
        <li><b>متابعة التعديل:</b> البقاء في النموذج والاستمرار في تحرير البيانات دون فقدان أي إدخال.</li>
      </ul>
      <form method="dialog">
        <button class="btn" value="stay">متابعة التعديل</button>
        <button class="btn btn-danger" value="discard">تجاهل التعديلات وإغلاق</button>
        <button class="btn btn-primary" value="save">حفظ كمسودة وإغلاق</button>
      </form>`,
  )
  // Keep key presses from the dialog below.
  question.addEventListener('keydown', (event) => event.stopPropagation())
  question.addEventListener('close', () => {
    question.remove()
    if (question.returnValue === 'save') save()
    if (question.returnValue === 'discard') discard()
  })
  document.body.append(question)
  question.showModal()
}
