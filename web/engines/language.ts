/** Texts by key, in nested groups. */
interface Dictionary {
  [name: string]: string | Dictionary
}

/** The texts of the interface. Arabic is the only language, so language arguments are ignored. */
export const i18n = {
  currentLang: 'ar',
  /** Empty until the dictionary has been loaded. */
  translations: {} as { ar?: Dictionary },

  async init(): Promise<void> {
    rememberLanguage()
    await i18n.loadTranslations()
    i18n.applyDirection()
    i18n.translatePage()
  },

  async setLanguage(_language?: string): Promise<void> {
    rememberLanguage()
    if (!i18n.translations.ar) await i18n.loadTranslations()
    i18n.applyDirection()
    i18n.translatePage()
    window.dispatchEvent(new CustomEvent('languageChanged', { detail: { lang: 'ar' } }))
  },

  /** If the dictionary cannot be loaded, the page keeps the texts of its markup. */
  async loadTranslations(_language?: string): Promise<void> {
    try {
      const answer = await fetch('/locales/ar.json')
      if (answer.ok) i18n.translations.ar = await answer.json()
    } catch (error) {
      console.warn('Could not load translations for ar:', error instanceof Error ? error.message : error)
    }
  },

  applyDirection(): void {
    Object.assign(document.documentElement, { dir: 'rtl', lang: 'ar' })
    document.body?.classList.add('rtl-layout')
    document.body?.classList.remove('ltr-layout')
  },

  /** The text of a key such as "nav.branchesAndWarehouses". */
  t(key: string, fallback = ''): string {
    let found: string | Dictionary | undefined = i18n.translations.ar
    for (const name of key.split('.')) found = typeof found === 'object' ? found[name] : undefined
    return (typeof found === 'string' && found) || fallback || key
  },

  translatePage(): void {
    for (const element of document.querySelectorAll<HTMLElement>('[data-i18n]')) {
      const key = element.dataset.i18n ?? ''
      if (!(element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement))
        element.textContent = i18n.t(key, element.textContent)
      else if (element.placeholder) element.placeholder = i18n.t(key, element.placeholder)
    }
  },
}

function rememberLanguage(): void {
  i18n.currentLang = 'ar'
  localStorage.setItem('qorvelium_lang', 'ar')
}
