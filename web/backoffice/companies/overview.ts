import type { PlatformStats } from '../../../src/backoffice/companies/figures.ts'
import { type Html, html, type IconName, icon } from '../../kit/index.ts'
import { drawAnswer, figureCards } from '../frame/index.ts'

/** Links to the screens that administrators need most. */
const SHORTCUTS: readonly { href: string; icon: IconName; title: string; text: string }[] = [
  {
    href: '#/companies',
    icon: 'company',
    title: 'إدارة الشركات المسجلة',
    text: 'استعراض الشركات والمؤسسات المسجلة، وإضافة شركة جديدة، وإيقاف الحسابات أو إعادة تفعيلها.',
  },
  {
    href: '#/users',
    icon: 'people',
    title: 'فحص مستخدمي المنصة وإعادة تعيين كلمات المرور',
    text: 'استعراض مستخدمي الشركات، فحص صلاحيات RBAC، وتعيين كلمات المرور فورياً.',
  },
]

export const renderOverview = (view: HTMLElement): Promise<void> =>
  drawAnswer<PlatformStats>(
    view,
    'stats',
    (stats) => html`<div class="screen">${figures(stats)}${shortcuts()}</div>`,
    'خطأ في تحميل المؤشرات',
  )

const figures = (stats: PlatformStats): Html =>
  figureCards([
    {
      label: 'إجمالي الشركات',
      icon: 'company',
      value: stats.totalCompanies,
      note: `${stats.activeCompanies} نشطة • ${stats.suspendedCompanies} معلقة`,
    },
    {
      label: 'إجمالي مستخدمي المنصة',
      icon: 'people',
      value: stats.totalUsers,
      note: `${stats.activeUsers} حساب نشط • ${stats.suspendedUsers} معلق`,
    },
    {
      label: 'إجمالي مساحة قواعد بيانات المنصة',
      icon: 'database',
      value: stats.totalStorageDisplay,
      note: html`<span title="${stats.storageSubtitle}">${stats.storageSubtitle}</span>`,
    },
  ])

const shortcuts = (): Html => html`<section class="card">
  <header class="card-header">
    <h2 class="card-title signed">${icon('bolt')}إجراءات الإدارة السريعة للمنصة والتحكم المركزي</h2>
    <span class="badge badge-info">مسارات التحكم: ${SHORTCUTS.length}</span>
  </header>
  <div class="card-body sa-shortcuts">
    <p class="text-soft">وصول مباشر إلى دورة حياة الشركات وحسابات المستخدمين وصلاحياتهم.</p>
    ${SHORTCUTS.map(
      ({ href, icon: iconName, title, text }) =>
        html`<a class="sa-shortcut" href="${href}">${icon(iconName)}<span><strong>${title}</strong>${text}</span>${icon('next')}</a>`,
    )}
  </div>
</section>`
