/*
 * Builds the page that is shown while the server cannot be reached. Its refresh header opens the
 * wanted address after a few seconds, and the two links let the user retry at once or go to the
 * sign-in page.
 */
import { escapeHtml } from '../core/text.ts'

const RETRY_SECONDS = 3

/**
 * Returns a page as a data URL, so that it can be shown without a server. It tries `retryAddress` again by
 * itself, and contains no script.
 */
export function connectingScreen(retryAddress: string, signInAddress: string): string {
  // The address ends up in two attributes and in the text. Unescaped, a quote in it would end the
  // attribute, and the rest would be read as markup.
  const retry = escapeHtml(retryAddress)
  const page = `<!doctype html>
<html lang="ar" dir="rtl">
<head>
<meta charset="utf-8">
<meta http-equiv="refresh" content="${RETRY_SECONDS};url=${retry}">
<title>جاري الاتصال بنظام VUVIDAZUR AZE...</title>
<style>
  body { display: grid; place-content: center; justify-items: center; gap: 16px; min-height: 100vh; margin: 0;
    background: #0b1f44; color: #fff; font: 16px/1.7 "Segoe UI", Tahoma, Arial, sans-serif; text-align: center; }
  h1 { margin: 0; font-size: 24px; }
  p { margin: 0; color: #c6d4ee; }
  nav { display: flex; gap: 12px; margin-top: 8px; }
  a { padding: 8px 20px; border: 1px solid #5b78ad; border-radius: 8px; color: #fff; text-decoration: none; }
  a:first-child { border-color: #fff; background: #fff; color: #0b1f44; }
  a:focus-visible { outline: 3px solid #7aa5f5; outline-offset: 2px; }
  i { width: 44px; height: 44px; border: 4px solid #33508a; border-top-color: #fff; border-radius: 50%;
    animation: turn 1s linear infinite; }
  @keyframes turn { to { transform: rotate(1turn); } }
</style>
</head>
<body>
<i></i>
<h1>جاري الاتصال بنظام VUVIDAZUR AZE</h1>
<p>جاري محاولة الاتصال بالخادم (<bdi>${retry}</bdi>).</p>
<nav><a role="button" href="${retry}">إعادة محاولة الاتصال</a><a role="button" href="${escapeHtml(signInAddress)}">شاشة الدخول</a></nav>
</body>
</html>`
  // The encoding is required: the first `#` of a colour such as `#0b1f44` would otherwise start
  // the URL's fragment and cut off the page.
  return `data:text/html;charset=utf-8,${encodeURIComponent(page)}`
}
