import { type Html, html, notice, render, reportFailure } from '../kit/index.ts'
import { openTab, tabArea, type Workspace } from './tabs.ts'

interface Head {
  title: string
  /** What users do on this screen. */
  place: string
  /** What cannot be done while a closed year is shown. Omitted while the year is open. */
  closed?: string | false
  actions: Html
}

/** Draws a workspace with its header and starts loading its first tab. */
export function drawWorkspace(
  view: HTMLElement,
  workspace: Workspace,
  firstTab: string,
  { title, place, closed, actions }: Head,
): void {
  render(
    view,
    html`<div class="screen">
      ${closed && notice('warning', 'lock', html`<b>وضع استعراض سنة مالية مغلقة:</b> ${closed}`)}
      <section class="card workspace-head">
        <h2 class="card-title">${title}${closed && ' (مغلقة - عرض فقط)'}</h2>
        <p class="workspace-place workspace-about">${place}</p>
        <div class="workspace-actions">${actions}</div>
      </section>
      ${tabArea(workspace)}
    </div>`,
  )
  openTab(workspace, firstTab).catch(reportFailure)
}
