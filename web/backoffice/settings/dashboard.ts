import { type Html, html } from '../../kit/index.ts'
import { cardHead } from './cards.ts'
import { settingsForm } from './settingsForm.ts'

const preferences = settingsForm({
  id: 'sa-preferences-form',
  path: 'preferences',
  member: 'dashboard',
  lists: [
    {
      name: 'language',
      id: 'sa-pref-lang',
      label: 'لغة واجهة لوحة التحكم:',
      choices: [
        { id: 'ar', name: 'العربية (Arabic — الافتراضي)' },
        { id: 'en', name: 'English (الإنجليزية)' },
      ],
    },
    {
      name: 'theme',
      id: 'sa-pref-theme',
      label: 'المظهر والألوان:',
      choices: [
        { id: 'dark_navy', name: 'أزرق داكن ملكي (Dark Navy — الافتراضي للمنصة)' },
        { id: 'dark_slate', name: 'داكن رمادي (Slate Dark)' },
        { id: 'high_contrast', name: 'تباين فائق (High Contrast Dark)' },
      ],
    },
    {
      name: 'default_page_size',
      id: 'sa-pref-page-size',
      label: 'العدد الافتراضي للعناصر في الجداول:',
      choices: [
        { id: 10, name: '10 عناصر في الصفحة' },
        { id: 20, name: '20 عنصر في الصفحة (الافتراضي)' },
        { id: 25, name: '25 عنصر في الصفحة' },
        { id: 50, name: '50 عنصر في الصفحة' },
        { id: 100, name: '100 عنصر في الصفحة' },
      ],
    },
  ],
  boxesTitle: 'تفضيلات التنبيهات وإشعارات المنصة:',
  boxes: [
    {
      name: 'notify_inquiries',
      id: 'sa-notif-inquiries',
      icon: 'mail',
      label: 'تفعيل تنبيهات استفسارات وطلبات العملاء وأكواد الخصم الجديدة',
    },
    {
      name: 'notify_failed_logins',
      id: 'sa-notif-failed-logins',
      icon: 'warning',
      label: 'تفعيل تنبيهات محاولات تسجيل الدخول الخاطئة والمشبوهة',
    },
  ],
  save: { id: 'sa-pref-save-btn', label: 'حفظ تفضيلات لوحة التحكم' },
  success: 'تم حفظ تفضيلات لوحة التحكم بنجاح.',
  failure: 'فشل حفظ التفضيلات.',
})

export const renderDashboardTab = (): Html => html`<section class="card">
  ${cardHead('dashboard', 'تفضيلات واجهة لوحة التحكم', 'تخصيص لغة العرض، المظهر الداكن، سعة الجداول، وتنبيهات المنصة')}
  ${preferences()}
</section>`
