/** The list in which the companies of an administrator are selected. */
import { normalizeArabic } from '../../../../core/text.ts'
import { type ActEvent, act, type Html, html } from '../../../kit/index.ts'
import { tickButtons } from './boxes.ts'

export interface AssignableCompany {
  /**
   * Value of the check box, and shown in place of the tax number if that is null or empty.
   */
  id: string
  name: string
  tax_number: string | null
}

interface CompanyChecklist {
  /** Keeps the names of the boxes different from those in other dialogs. */
  prefix: string
  companies: readonly AssignableCompany[]
  ticked: readonly string[]
  emptyText: string
}

/**
 * Draws one box for each company. An id in `ticked` without an entry in `companies` gets no box,
 * so it is missing when the form is read.
 */
export function companyChecklist({ prefix, companies, ticked, emptyText }: CompanyChecklist): Html {
  const chosen = new Set(ticked)
  return html`<section class="company-checklist" data-boxes>
    <header><strong>حدد الشركات المصرح للمسؤول بالوصول إليها:</strong>${tickButtons()}
      <input type="search" class="input" aria-label="${FILTER}" placeholder="${FILTER}"
        ${act('input', filterCompanyChecklist)}></header>
    <div class="company-boxes">${companies.map(
      ({
        id,
        name,
        tax_number,
      }) => html`<label class="check"><input type="checkbox" name="${prefix}assigned_companies" value="${id}"
        ${chosen.has(id) && html`checked`}><span><strong>${name}</strong><small class="cell-note"><bdi>${tax_number || id}</bdi></small></span></label>`,
    )}</div>
    ${companies.length === 0 && html`<p class="text-soft">${emptyText}</p>`}
  </section>`
}

const FILTER = 'فلترة الشركات بالاسم...'

/**
 * Hides the labels whose name lacks the typed text. The boxes stay in the document and keep their
 * ticks, so filtering changes nothing in what is saved.
 */
function filterCompanyChecklist({ currentTarget }: ActEvent<'input'>): void {
  // An empty text is part of every name, so clearing the field shows all companies again.
  const wanted = normalizeArabic((currentTarget as HTMLInputElement).value)
  // Starts from the field itself, so that a list elsewhere on the page stays unfiltered.
  const companies = currentTarget.closest('.company-checklist')?.querySelectorAll('label') ?? []
  for (const company of companies)
    company.hidden = !normalizeArabic(company.querySelector('strong')?.textContent).includes(wanted)
}
