/** For tests of the pages that lead to the application. Loading it takes longer than the rest of such a test. */
import type { Page } from 'playwright-core'

const START_SCREEN = '**/app/dashboard'

/** From now on, the page finds an empty page in place of the application. */
export const leaveOutApplication = (page: Page): Promise<unknown> =>
  page.route(START_SCREEN, (route) => route.fulfill({ contentType: 'text/html', body: '' }))

/** Waits until the page opens the application. Returns the name of the company that its session belongs to. */
export async function openedCompany(page: Page): Promise<string> {
  await page.waitForURL(START_SCREEN)
  return page.evaluate(async () => {
    const headers = { Authorization: `Bearer ${localStorage.getItem('reduveroz_oveva')}` }
    const answer = await fetch('/api/auth/me', { headers })
    return (await answer.json()).data.company.name
  })
}
