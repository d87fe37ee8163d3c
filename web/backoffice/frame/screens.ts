import type { IconName, MemberFor } from '../../kit/index.ts'
import type { SA_I18N } from './labels.ts'

export interface Screen {
  /** The address after "#/". */
  route: keyof typeof SA_I18N.modules
  icon: IconName
  /** The member of `erpModules` that draws the screen into a given element. */
  renderer: MemberFor<[view: HTMLElement]>
  /** Shown until the screen is drawn. */
  loading: string
  /** Shows the link to the primary administrator only, or also to others with this permission. */
  key?: 'primary' | 'inquiries:view' | 'audit:view_system'
}

/** In the order of the sidebar. */
export const SCREENS: readonly Screen[] = [
  {
    route: 'overview',
    icon: 'dashboard',
    renderer: 'renderOverview',
    loading: 'جاري تحميل مؤشرات وتحليلات المنصة...',
  },
  {
    route: 'companies',
    icon: 'company',
    renderer: 'renderCompanies',
    loading: 'جاري تحميل بيانات الشركات...',
  },
  {
    route: 'inquiries',
    icon: 'mail',
    renderer: 'renderInquiries',
    loading: 'جاري تحميل استفسارات وطلبات العملاء...',
    key: 'inquiries:view',
  },
  {
    route: 'users',
    icon: 'people',
    renderer: 'renderUsers',
    loading: 'جاري تحميل مستخدمي المنصة وهيكل الصلاحيات...',
  },
  {
    route: 'admins',
    icon: 'shield',
    renderer: 'renderAdmins',
    loading: 'جاري تحميل سجل مسؤولي المنصة والصلاحيات المفوضة...',
    key: 'primary',
  },
  {
    route: 'audit',
    icon: 'history',
    renderer: 'renderAudit',
    loading: 'جاري تحميل سجلات التدقيق والعمليات الإدارية...',
    key: 'audit:view_system',
  },
  {
    route: 'settings',
    icon: 'settings',
    renderer: 'renderSettings',
    loading: 'جاري تحميل إعدادات الحساب والأمان والمنظومة...',
    key: 'primary',
  },
]
