import { isolateLeftToRight } from '../core/text.ts'
import { failedStartPage } from '../src/http/failedStartPage.ts'

/**
 * Returns a page as a data URL. It says that another program holds the server's port, and is shown instead of
 * that program's pages.
 */
export function portTakenScreen(serverUrl: string): string {
  const { port = '' } = URL.parse(serverUrl) ?? {}
  const page = failedStartPage({
    reason: `يعمل برنامج آخر على المنفذ ${isolateLeftToRight(port || '80')} في هذا الجهاز، أو يحجزه النظام لنفسه، وهو المنفذ الذي يحتاجه هذا البرنامج.`,
    lists: [
      {
        heading: 'لتشغيل البرنامج، اختر أحد الحلين',
        items: [
          'أغلق البرنامج الآخر، فتظهر شاشة الدخول هنا بعد لحظات.',
          `أو حدّد لهذا البرنامج منفذاً آخر في متغير البيئة ${isolateLeftToRight('PORT')}، ثم شغّله من جديد.`,
        ],
      },
    ],
  })
  return `data:text/html;charset=utf-8,${encodeURIComponent(page)}`
}
