import { isolated } from '../core/text.ts'
import { obstaclePage } from '../src/http/obstaclePage.ts'

/** The address of a page that says who is in the way, instead of showing what another program has to say. */
export function keptOutScreen(serverUrl: string): string {
  const { port = '' } = URL.parse(serverUrl) ?? {}
  const page = obstaclePage({
    reason: `يعمل برنامج آخر على المنفذ ${isolated(port || '80')} في هذا الجهاز، أو يحجزه النظام لنفسه، وهو المنفذ الذي يحتاجه هذا البرنامج.`,
    lists: [
      {
        heading: 'لتشغيل البرنامج، اختر أحد الحلين',
        items: [
          'أغلق البرنامج الآخر، فتظهر شاشة الدخول هنا بعد لحظات.',
          `أو حدّد لهذا البرنامج منفذاً آخر في متغير البيئة ${isolated('PORT')}، ثم شغّله من جديد.`,
        ],
      },
    ],
  })
  return `data:text/html;charset=utf-8,${encodeURIComponent(page)}`
}
