import type { CompanyContents } from '../../../src/backoffice/companies/deletion/preview.ts'
import { figureCard } from '../../frame/figureCards.ts'
import { type Html, html, icon } from '../../kit/index.ts'
import { statusBadge } from '../frame/index.ts'
import type { Preview } from './deletion.ts'

/** Shows what the deletion removes and keeps, and the fields by which it is confirmed. */
export function deletionForm(preview: Preview): Html {
  // The preview of a company that is already deleted has no counts.
  const counts: Partial<CompanyContents> = preview
  const count = (...names: (keyof CompanyContents)[]): number =>
    names.reduce((sum, name) => sum + (counts[name] ?? 0), 0)
  return html`${identity(preview.company)}
    <section class="sa-consequences">
      <h3 class="signed">${icon('warning')}تحذير أمني حاسم — بيان البيانات المحذوفة والمحفوظة رقابياً:</h3>
      ${erased(count)}${retained(count)}
    </section>
    ${tiles(count)}${wipeOption}${confirmation(preview.company.name)}`
}

type Count = (...names: (keyof CompanyContents)[]) => number

const identity = ({
  id,
  name,
  slug,
  email,
  status,
}: Preview['company']): Html => html`<header class="sa-identity">
  <div>
    <strong>${name}</strong>
    <p class="text-soft">المعرف الرقمي: <bdi>${id}</bdi> • كود المنشأة: <bdi>${slug || 'N/A'}</bdi> • البريد: <bdi>${email || 'غير مسجل'}</bdi></p>
  </div>
  <span>الحالة: ${statusBadge(status, { active: status, other: status })}</span>
</header>`

const erased = (count: Count): Html => html`<div class="note note-danger"><div>
  <strong>بيانات سيتم محوها وإزالتها نهائياً (Permanently Erased):</strong>
  <ul>
    <li>كافة سجلات المنشأة، الفروع، المستودعات، مراكز التكلفة، ودليل الحسابات.</li>
    <li>جميع مستخدمي المنشأة (${count('companyUsersCount')}) وأدوارهم (${count('rolesCount')}) وصلاحياتهم وجلساتهم النشطة (${count('sessionsCount')}).</li>
    <li>جميع قيود اليومية، الفواتير، المقبوضات، أوامر التصنيع، وحركات المخزون.</li>
    <li>جدولة محو البيانات المحاسبية المحلية في محطات العمل عند اتصالها بالشبكة.</li>
    <li>إنشاء نسخة احتياطية مشفرة مؤمنة ببصمة SHA-256 قبل الحذف مباشرة لضمان أمان البيانات.</li>
  </ul>
</div></div>`

const retained = (count: Count): Html => html`<div class="note note-success"><div>
  <strong>بيانات نظام وتنظيمية سيتم الإبقاء عليها ومحمية (Strictly Retained):</strong>
  <ul>
    <li><strong>حسابات المشرف العام (Super Admin):</strong> محمية 100% ولا تتأثر بعملية الحذف.</li>
    <li><strong>سجلات التدقيق التنظيمي والرقابي:</strong> (${count('preservedAuditLogsCount')} سجل) سيتم الحفاظ عليها بالكامل مع فصلها الآمن (Detached State) للامتثال للمعايير التنظيمية.</li>
    <li><strong>مفاتيح التوقيع الرقمية، وإعدادات النظام العالمية:</strong> تبقى سليمة وتعمل بصورة طبيعية.</li>
  </ul>
</div></div>`

const tiles = (count: Count): Html => {
  const figures: [label: string, figure: number, note: string, look: string][] = [
    ['مستخدمو المنشأة', count('companyUsersCount'), 'حذف الحسابات', 'text-danger'],
    ['الأدوار والصلاحيات', count('rolesCount'), 'حذف الأدوار', 'text-danger'],
    ['الجلسات النشطة', count('sessionsCount'), 'إبطال التوكنات', 'text-danger'],
    [
      'القيود والفواتير',
      count('journalsCount', 'salesCount', 'purchasesCount'),
      'حذف المعاملات',
      'text-danger',
    ],
    ['التدقيق الرقابي', count('preservedAuditLogsCount'), 'محفوظة ومفصولة', 'text-success'],
  ]
  return html`<div class="figures sa-tiles">${figures.map(([label, figure, note, look]) =>
    figureCard(label, figure, note, look),
  )}</div>`
}

const wipeOption = html`<div class="note"><div>
  <label class="check"><input type="checkbox" name="wipeLocalData" id="wipe_local_data_checkbox" checked>
    <strong>جدولة محو البيانات المحاسبية المحلية تلقائياً (Wipe Local Accounting Data)</strong></label>
  <p class="text-soft">عند اتصال أي محطة عمل سابقة بالإنترنت، سيتم تفريغ قواعد بيانات برنامج قورفيليوم المحلية فقط مع الحفاظ التام على بقية ملفات الجهاز.</p>
</div></div>`

const confirmation = (name: string): Html => html`<div class="field">
  <label class="field-label" for="confirm_company_name_input">يرجى كتابة اسم الشركة تماماً كما هو لتأكيد الحذف: <mark><bdi>${name}</bdi></mark></label>
  <input class="input" id="confirm_company_name_input" name="confirmedCompanyName" autocomplete="off"
    placeholder="اكتب اسم الشركة هنا للتأكيد...">
  <label class="check"><input type="checkbox" name="explicitConfirmation" id="confirm_explicit_checkbox">
    أؤكد موافقتي النهائية على حذف كافة بيانات الشركة دون إمكانية استرجاع.</label>
</div>`
