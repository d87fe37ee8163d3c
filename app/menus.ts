import type { DesktopApp } from './desktopApp.ts'
import type { Menu, MenuItem } from './shell/shell.ts'

export const trayItems = (app: DesktopApp): (MenuItem | 'separator')[] => [
  { label: 'فتح النظام (Open QORVELIUM)', run: () => app.openWindow() },
  { label: 'لوحة التحكم (Dashboard)', run: () => app.openDashboard() },
  'separator',
  { label: 'تسجيل الخروج (Sign Out)', run: () => app.openPage('/desktop-login?leave=1') },
  { label: 'إغلاق التطبيق نهائياً (Quit)', run: () => app.quit() },
]

/** Shown in development only. */
export const developmentMenu = (app: DesktopApp): Menu => ({
  label: 'تطوير (Development)',
  items: [
    { label: 'إعادة تحميل (Reload)', keys: 'Ctrl+R', run: () => app.mainWindow?.reload() },
    { label: 'أدوات المطور (Toggle DevTools)', keys: 'F12' },
    'separator',
    { label: 'إعادة تشغيل التطبيق (Relaunch)', keys: 'Ctrl+Shift+K', run: () => app.relaunch() },
    { label: 'إغلاق (Quit)', keys: 'Ctrl+Q', run: () => app.quit() },
  ],
})
