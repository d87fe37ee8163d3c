import { accepted } from '../kit/api.ts'
import { openForm } from '../kit/forms.ts'
import { html } from '../kit/html.ts'

/** A longer document has thousands of rows, and a browser takes many seconds to lay them out. */
const LONG = 1_000_000

/** A window that has not begun by then was not let open: the user's click is too long ago. */
const WINDOW_BEGINS_MS = 3000

export const isLongDocument = (page: string): boolean => page.length > LONG

/**
 * Prints a long document in a window that knows nothing of this page. It gets a process of its own, so that this page
 * goes on meanwhile.
 */
export async function printApart(page: string): Promise<void> {
  const name = `print-${Date.now()}`
  const begins = `new BroadcastChannel('${name}').postMessage('')
    addEventListener('load', () => setTimeout(() => print(), 300))`
  const document = page.replace('</head>', `<script>${begins}</script></head>`)
  const address = URL.createObjectURL(new Blob([document], { type: 'text/html' }))
  const channel = new BroadcastChannel(name)
  const begun = new Promise<boolean>((tell) => {
    channel.onmessage = () => tell(true)
    setTimeout(tell, WINDOW_BEGINS_MS, false)
  })
  const open = () => window.open(address, '_blank', 'noopener')
  open()
  if (!(await begun))
    await openForm({
      title: 'المستند جاهز للطباعة',
      sign: 'print',
      note: 'استغرق إعداده وقتاً، فلم يسمح المتصفح بفتح نافذته تلقائياً.',
      size: 'modal-sm',
      body: html``,
      submit: { label: 'فتح المستند', busy: 'جاري فتح المستند...' },
      onSubmit: () => accepted(open()),
    })
  channel.close()
  // The window reads it in the first moment, and nobody else will.
  setTimeout(() => URL.revokeObjectURL(address), WINDOW_BEGINS_MS)
}
