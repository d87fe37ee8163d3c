/** How the screens of the administration get what they show. */
import {
  type Answer,
  accepted,
  act,
  callApi,
  type Failure,
  failureCard,
  type Html,
  html,
  latest,
  loadingCard,
  render,
} from '../../kit/index.ts'
import { handleHashChange } from '../../shell/router.ts'
import { holdsUnsavedInput } from '../../shell/typedInput.ts'

interface Loaded<Data> {
  /** What is said until the answers are there. */
  wait: string
  /** The heading of a failure, where it says more than that something could not be loaded. */
  failed?: string
  /** Where each part comes from, below /api/tenant/. */
  paths: { [Part in keyof Data]: string }
  draw(data: Data): Html
}

/**
 * Draws what several requests answer together, or says why one of them was refused: an empty list only stands where the
 * server has said that there is nothing. What is on screen stays until then.
 */
export async function drawLoaded<Data>(
  view: HTMLElement,
  { wait, failed, paths, draw }: Loaded<Data>,
): Promise<void> {
  const isLatest = latest(view)
  const isRefresh = view.querySelector('form, table') !== null
  if (!isRefresh) render(view, loadingCard(wait))
  const answer = await askTogether<Data>(paths)
  // Somebody may have gone on typing while a change of others was being loaded.
  if (isLatest() && !(isRefresh && holdsUnsavedInput()))
    renderInPlace(view, answer.ok ? draw(answer.data) : refusal(view, answer, failed))
}

/** Whoever reads far down in a table goes on reading there. */
function renderInPlace(view: HTMLElement, content: Html): void {
  const tables = () => [...view.querySelectorAll('.table-wrap')]
  const places = tables().map(({ scrollTop }) => scrollTop)
  render(view, content)
  for (const [index, table] of tables().entries()) table.scrollTop = places[index] ?? 0
}

async function askTogether<Data>(paths: Loaded<Data>['paths']): Promise<Answer<Data>> {
  const asked = Object.entries<string>(paths).map(
    async ([part, path]) => [part, await callApi('GET', `tenant/${path}`)] as const,
  )
  const answers = await Promise.all(asked)
  const data: Record<string, unknown> = {}
  for (const [part, answer] of answers) {
    if (!answer.ok) return answer
    data[part] = answer.data
  }
  return accepted(data as Data)
}

/** A tab lies within the margins of its screen. */
const refusal = (view: HTMLElement, failure: Failure, title?: string): Html =>
  html`<div class="${view.matches('.view') && 'screen'}"
    ><section class="card">${failureCard(failure, act('click', handleHashChange), title)}</section></div>`
