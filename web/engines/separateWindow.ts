import { accepted } from '../kit/api.ts'
import { openForm } from '../kit/forms.ts'
import { html } from '../kit/html.ts'

/** In characters. Longer documents have thousands of rows, which take many seconds to lay out. */
const LONG_DOCUMENT_LENGTH = 1_000_000

/** If the new window has not reported by then, it was blocked because the user's click was too long ago. */
const WINDOW_START_MS = 3000

export const isLongDocument = (page: string): boolean => page.length > LONG_DOCUMENT_LENGTH

/**
 * Prints a long document in a window without access to this page. The browser gives such a window a process
 * of its own, so that this page stays responsive.
 */
export async function printInSeparateWindow(page: string): Promise<void> {
  const name = `print-${Date.now()}`
  const startScript = `new BroadcastChannel('${name}').postMessage('')
    addEventListener('load', () => setTimeout(() => print(), 300))`
  const document = page.replace('</head>', `<script>${startScript}</script></head>`)
  const address = URL.createObjectURL(new Blob([document], { type: 'text/html' }))
  const channel = new BroadcastChannel(name)
  const hasStarted = new Promise<boolean>((resolve) => {
    channel.onmessage = () => resolve(true)
    setTimeout(resolve, WINDOW_START_MS, false)
  })
  const open = () => window.open(address, '_blank', 'noopener')
  open()
  if (!(await hasStarted))
    await openForm({
      title: 'المستند جاهز للطباعة',
      icon: 'print',
      note: 'استغرق إعداده وقتاً، فلم يسمح المتصفح بفتح نافذته تلقائياً.',
      size: 'modal-sm',
      body: html``,
      submit: { label: 'فتح المستند', busy: 'جاري فتح المستند...' },
      onSubmit: () => accepted(open()),
    })
  channel.close()
  // The new window has read the document by now.
  setTimeout(() => URL.revokeObjectURL(address), WINDOW_START_MS)
}
