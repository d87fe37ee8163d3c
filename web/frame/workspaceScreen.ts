import { type Html, html, notice, render, reportFailure } from '../kit/index.ts'
import { openTab, tabArea, type Workspace } from './tabs.ts'

interface Head {
  title: string
  /** What users do on this screen. */
  purpose: string
  /** What cannot be done while a closed year is shown. Omitted while the year is open. */
  closed?: string | false
  actions?: Html
}

/** One user may have opened the closed year, and the others don't know why they can't work. */
const CLOSED_FOR_ALL = 'يسري ذلك على جميع المستخدمين حتى العودة إلى سنة مفتوحة من «المالية والمحاسبة».'

/** Draws a workspace with its header and starts loading its first tab. */
export function drawWorkspace(
  view: HTMLElement,
  workspace: Workspace,
  firstTab: string,
  { title, purpose, closed, actions }: Head,
): void {
  const about = html`<p class="workspace-place workspace-about">${purpose}</p>`
  render(
    view,
    html`<div class="screen">
      ${closed && notice('warning', 'lock', html`<b>وضع استعراض سنة مالية مغلقة:</b> ${closed} ${CLOSED_FOR_ALL}`)}
      ${tabArea(workspace, workspaceHead(`${title}${closed ? ' (مغلقة - عرض فقط)' : ''}`, about, actions))}
    </div>`,
  )
  openTab(workspace, firstTab).catch(reportFailure)
}

/** The title of a workspace with the line below it, and the buttons beside them. */
export const workspaceHead = (title: string, subtitle: Html, actions?: Html): Html =>
  html`<section class="workspace-head">
    <div><h2 class="card-title">${title}</h2>${subtitle}</div>
    ${actions && html`<div class="workspace-actions">${actions}</div>`}
  </section>`
