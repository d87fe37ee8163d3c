import { escapeHtml } from '../../core/text.ts'

export interface FailedStart {
  reason: string
  /**
   * Lists shown below the reason. They contain paths on this computer, so they are only
   * sent to browsers on it.
   */
  lists?: readonly { heading: string; items: readonly string[]; isNumbered?: boolean }[]
}

/** Replaces the direction marks around paths by markup, so that copied paths do not contain them. */
const markup = (text: string): string =>
  escapeHtml(text).replace(/\u2066(.*?)\u2069/g, '<bdi dir="ltr">$1</bdi>')

/** Paths in the texts must be wrapped by `isolateLeftToRight`. */
export function failedStartPage({ reason, lists = [] }: FailedStart): string {
  const below = lists.map(({ heading, items, isNumbered }) => {
    const list = isNumbered ? 'ol' : 'ul'
    return `<h2>${escapeHtml(heading)}</h2><${list}>${items.map((item) => `<li>${markup(item)}</li>`).join('')}</${list}>`
  })
  return `<!doctype html>
<html lang="ar" dir="rtl">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>VUVIDAZUR AZE</title>
<style>
  body { display: grid; place-content: center; min-height: 100vh; margin: 0; padding: 24px; box-sizing: border-box;
    background: #0b1f44; color: #fff; font: 18px/1.8 "Segoe UI", Tahoma, Arial, sans-serif; text-align: center; }
  main { max-width: 680px; overflow-wrap: anywhere; }
  h1 { margin: 0 0 8px; font-size: 26px; }
  h2 { margin: 24px 0 4px; font-size: 18px; text-align: start; }
  p { margin: 0; color: #c6d4ee; }
  ol, ul { margin: 0; padding-inline-start: 24px; color: #c6d4ee; font-size: 16px; text-align: start; }
  ul { padding: 0; list-style: none; }
</style>
</head>
<body><main><h1>لم يبدأ البرنامج</h1><p>${markup(reason)}</p>${below.join('')}</main></body>
</html>`
}
