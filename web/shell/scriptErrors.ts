declare global {
  var __scriptErrors: string[] | undefined
}

/** What has failed in the scripts of the page, for whoever finds a screen missing. */
globalThis.__scriptErrors ??= []
export const scriptErrors = globalThis.__scriptErrors

/** Has to run before the scripts that it listens to. */
export function captureScriptErrors(): void {
  addEventListener('error', ({ message, filename, lineno }) => {
    const file = filename.split(/[?#]/, 1)[0]?.split('/').at(-1)
    const place = file && ` (${file}${lineno ? `:${lineno}` : ''})`
    const text = `${message || 'Script error'}${place}`
    scriptErrors.push(text)
    console.error('[QORVELIUM Asset Diagnostic]', text)
  })
}
