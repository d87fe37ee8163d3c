import type { DesktopHost } from './host.ts'
import type { Menu, MenuItem } from './shell/shell.ts'

export const trayItems = (host: DesktopHost): (MenuItem | 'separator')[] => [
  { label: 'فتح النظام (Open QORVELIUM)', run: () => host.openWindow() },
  { label: 'لوحة التحكم (Dashboard)', run: () => host.openDashboard() },
  'separator',
  { label: 'تسجيل الخروج (Sign Out)', run: () => host.openPage('/desktop-login?leave=1') },
  { label: 'إغلاق التطبيق نهائياً (Quit)', run: () => host.quit() },
]

/** Shown in development only. */
export const developmentMenu = (host: DesktopHost): Menu => ({
  label: 'تطوير (Development)',
  items: [
    { label: 'إعادة تحميل (Reload)', keys: 'Ctrl+R', run: () => host.mainWindow?.reload() },
    { label: 'أدوات المطور (Toggle DevTools)', keys: 'F12' },
    'separator',
    { label: 'إعادة تشغيل التطبيق (Relaunch)', keys: 'Ctrl+Shift+K', run: () => host.relaunch() },
    { label: 'إغلاق (Quit)', keys: 'Ctrl+Q', run: () => host.quit() },
  ],
})
