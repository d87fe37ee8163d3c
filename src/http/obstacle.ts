import type { RequestListener } from 'node:http'
import { escapeHtml } from '../../core/text.ts'

/** Answers everybody with the reason why the program cannot work, instead of leaving them before a page that never comes. */
export function explainObstacle(reason: string): RequestListener {
  const page = `<!doctype html>
<html lang="ar" dir="rtl">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>VUVIDAZUR AZE</title>
<style>
  body { display: grid; place-content: center; min-height: 100vh; margin: 0; padding: 0 24px; box-sizing: border-box;
    background: #0b1f44; color: #fff; font: 18px/1.8 "Segoe UI", Tahoma, Arial, sans-serif; text-align: center; }
  h1 { margin: 0 0 8px; font-size: 26px; }
  p { max-width: 560px; margin: 0; color: #c6d4ee; }
</style>
</head>
<body><main><h1>لم يبدأ البرنامج</h1><p>${escapeHtml(reason)}</p></main></body>
</html>`
  return ({ url = '' }, res) => {
    const isCall = url.startsWith('/api/')
    // The desktop program waits for this answer before it opens the page that says why.
    res.writeHead(url === '/api/health' ? 200 : 503, {
      'Content-Type': isCall ? 'application/json' : 'text/html; charset=utf-8',
      'Cache-Control': 'no-store',
    })
    res.end(isCall ? JSON.stringify({ success: false, message: reason, error: reason }) : page)
  }
}
