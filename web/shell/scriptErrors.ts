declare global {
  var __scriptErrors: string[] | undefined
}

/** Script errors of this page. The message about a missing screen lists them. */
globalThis.__scriptErrors ??= []
export const scriptErrors = globalThis.__scriptErrors

/** Must run before the scripts whose errors it records. */
export function captureScriptErrors(): void {
  addEventListener('error', ({ message, filename, lineno }) => {
    const file = filename.split(/[?#]/, 1)[0]?.split('/').at(-1)
    const place = file && ` (${file}${lineno ? `:${lineno}` : ''})`
    const text = `${message || 'Script error'}${place}`
    scriptErrors.push(text)
    console.error('[QORVELIUM Asset Diagnostic]', text)
  })
}
