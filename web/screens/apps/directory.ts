/** Directory of the application's modules, with descriptions and links. */
import { type Html, html, icon, render, statusCard } from '../../kit/index.ts'
import { type MenuScreen, menuSections } from '../../shell/menu.ts'
import { addMembers } from '../../shell/modules.ts'

interface Description {
  badge: string
  text: string
  open: string
}

const ACTIVE = 'نشط'

const DESCRIPTIONS: Record<string, Description> = {
  accounting: {
    badge: 'الأساس المالي',
    text: 'شجرة الحسابات، قيود اليومية، ميزان المراجعة، الفواتير، والخزينة والبنوك.',
    open: 'فتح المحاسبة',
  },
  sales: {
    badge: ACTIVE,
    text: 'العملاء، عروض الأسعار، أوامر البيع، فواتير المبيعات، والتحصيلات.',
    open: 'فتح المبيعات',
  },
  purchasing: {
    badge: ACTIVE,
    text: 'ملفات الموردين، طلبات الشراء، أوامر الشراء، وأذون الاستلام.',
    open: 'فتح المشتريات',
  },
  inventory: {
    badge: ACTIVE,
    text: 'المستودعات، أذون الصرف والإضافة، التحويلات، الجرد، وكروت الأصناف.',
    open: 'فتح المخازن',
  },
  manufacturing: {
    badge: 'محرك صناعي',
    text: 'قوائم المواد والوصفات (BOM)، أوامر التشغيل، صرف الخامات، وتكلفة الإنتاج.',
    open: 'فتح التصنيع',
  },
  hr: {
    badge: ACTIVE,
    text: 'سجلات الموظفين، الهيكل الإداري، الورديات، الحضور والانصراف، والإجازات.',
    open: 'فتح الموارد البشرية',
  },
  reports: {
    badge: ACTIVE,
    text: 'التقارير المالية، التدفقات النقدية، حركة المخزون، وتحليلات الأرباح.',
    open: 'فتح التقارير',
  },
}

/** Lists all modules, even those that the user may not open. Their screens say so. */
function renderAppsDirectoryView(view: HTMLElement): void {
  const modules = menuSections(({ route }) => route in DESCRIPTIONS).flatMap(([, screens]) => screens)
  render(
    view,
    html`<div class="screen">
      <p class="text-soft">منظومة التطبيقات المؤسسية المتوافقة بنسبة 100% مع قاعدة بياناتك المشتركة.</p>
      ${modules.length > 0 ? html`<div class="apps">${modules.map(card)}</div>` : html`<div class="card">${NOTHING}</div>`}
    </div>`,
  )
}

function card({ route, menu }: MenuScreen): Html {
  const { badge, text, open } = DESCRIPTIONS[route] as Description
  return html`<article class="card app-card">
    <header><span class="avatar">${icon(menu.icon)}</span><h2>${menu.title}</h2>
      <span class="badge ${badge === ACTIVE ? 'badge-success' : 'badge-info'}">${badge}</span></header>
    <p class="text-soft">${text}</p>
    <a class="btn" href="#/${route}">${open}</a>
  </article>`
}

const NOTHING = statusCard({
  state: 'empty',
  title: 'لا توجد وحدات مثبتة بعد',
  text: 'تظهر هنا وحدات النظام فور توفرها على هذا الخادم.',
})

export const members = addMembers({ renderAppsDirectoryView })
