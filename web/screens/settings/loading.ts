/** Loads and draws the screens of the settings. */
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
import { countSavedForms, hasUnsavedInput } from '../../shell/typedInput.ts'

interface Loaded<Data> {
  /** Shown while the data is loading. */
  wait: string
  /** The heading of an error, if "could not be loaded" is not enough. */
  failed?: string
  /** The path of the request for each part, below /api/tenant/. */
  paths: { [Part in keyof Data]: string }
  draw(data: Data): Html
}

/**
 * Draws the answers of several requests together. If one of them fails, its error is shown instead, so that a failed
 * list never looks like an empty one. On a refresh, the old content stays until the answers arrive.
 */
export async function drawLoaded<Data>(view: HTMLElement, loaded: Loaded<Data>): Promise<void> {
  const { wait, failed, paths, draw } = loaded
  const isLatest = latest(view)
  const isRefresh = view.querySelector('form, table') !== null
  if (!isRefresh) render(view, loadingCard(wait))
  const savesBefore = countSavedForms()
  const answer = await loadParts<Data>(paths)
  // The user may have typed or saved something while a refresh was loading.
  if (!isLatest() || (isRefresh && hasUnsavedInput())) return
  if (countSavedForms() !== savesBefore) await drawLoaded(view, loaded)
  else renderInPlace(view, answer.ok ? draw(answer.data) : errorCard(view, answer, failed))
}

/** Keeps the scroll positions of the tables. */
function renderInPlace(view: HTMLElement, content: Html): void {
  const tables = () => [...view.querySelectorAll('.table-wrap')]
  const positions = tables().map(({ scrollTop }) => scrollTop)
  render(view, content)
  for (const [index, table] of tables().entries()) table.scrollTop = positions[index] ?? 0
}

async function loadParts<Data>(paths: Loaded<Data>['paths']): Promise<Answer<Data>> {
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

/** A tab already has the margins of its screen. */
const errorCard = (view: HTMLElement, failure: Failure, title?: string): Html =>
  html`<div class="${view.matches('.view') && 'screen'}"
    ><section class="card">${failureCard(failure, act('click', handleHashChange), title)}</section></div>`
