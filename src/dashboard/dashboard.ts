import type { Rights } from '../../core/permissions.ts'
import type { SessionUser } from '../access/types.ts'
import { mapInTurns } from '../http/turns.ts'
import { getActiveFiscalYearRecord } from '../ledger/fiscal/context.ts'
import { missingYear } from '../ledger/fiscal/missingYear.ts'
import { type YearToActivate, yearToActivate } from '../ledger/fiscal/otherYear.ts'
import type { DateRange, NamedRange } from '../ledger/fiscal/ranges.ts'
import { type DashboardAlert, getAuthorizedAlerts } from './alerts.ts'
import { type Counts, getAuthorizedCounts } from './counts.ts'
import { type FiscalFigures, fiscalFigures } from './figures.ts'
import { getUserDashboardPreferences } from './preferences.ts'
import { getAuthorizedQuickActions, type QuickAction } from './quickActions.ts'
import { type CompanySummary, getCompanySummary, keyFigures } from './summary.ts'
import {
  CHART_WIDGETS,
  canUserAccessWidget,
  computeWidget,
  WIDGET_CATALOG,
  type Widget,
  type WidgetData,
} from './widgets.ts'

/** A widget that the user may see, with its position and visibility in the user's layout. */
export interface ArrangedWidget extends Pick<Widget, 'id' | 'category' | 'titleAr' | 'titleEn' | 'icon'> {
  isVisible: boolean
  sortOrder: number
}

export interface DashboardWidget extends ArrangedWidget, Pick<Widget, 'type' | 'unit' | 'unitEn'> {
  /** If the value could not be computed, `error` says so and `value` means nothing. */
  data: WidgetData | { value: 0; error: string }
}

/** The fiscal year that all figures belong to. */
export interface ShownYear extends NamedRange {
  /** The name of the company's active year, if another year is being viewed. */
  workingYear: string | null
  /** Whether the opening balances of this year are still missing although there is an earlier year. */
  lacksOpening: boolean
  /** The range of a fiscal year that has to be added because today lies in none. */
  missing: DateRange | null
  /** The year that contains today, if it is not the active one yet. */
  turnTo: YearToActivate | null
}

export interface DashboardPayload {
  /** Null if the company has no fiscal years: then the figures cover all dates. */
  year: ShownYear | null
  widgets: DashboardWidget[]
  /** All widgets that the user may show, in the same order. */
  allAuthorizedWidgets: ArrangedWidget[]
  /** Values of the visible widgets by the names in `KPIS` of `summary.ts`. */
  kpis: Record<string, number>
  counts: Counts
  quickActions: QuickAction[]
  alerts: DashboardAlert[]
  /**
   * Whether the user may request the monthly chart. Pages ask first, because a refused request is written to
   * the audit log.
   */
  seesChart: boolean
  /** Whether all counts that the user may see are zero. */
  isCleanState: boolean
  userRoleSummary: { userId: string; userName: string; isSuperAdmin: boolean; roles: string[] }
}

type Viewer = Rights & { user: SessionUser; clientLocalDate: string }

/** The start screen of a user or, without a viewer, a summary of the whole company. */
export function getDashboardMetrics(companyId: string): CompanySummary
export function getDashboardMetrics(companyId: string, viewer: Viewer): Promise<DashboardPayload>
export function getDashboardMetrics(
  companyId: string,
  viewer?: Viewer,
): CompanySummary | Promise<DashboardPayload> {
  const figures = fiscalFigures(companyId)
  return viewer ? getPersonalizedDashboard(viewer, figures) : getCompanySummary(figures)
}

async function getPersonalizedDashboard(viewer: Viewer, figures: FiscalFigures): Promise<DashboardPayload> {
  const { user, roles, clientLocalDate: today } = viewer
  const widgetsInOrder = arrangedWidgets(viewer, figures.companyId)
  const shown = widgetsInOrder.filter(({ arranged }) => arranged.isVisible)
  await mapInTurns(shown, ({ widget }) => preloadPriorYearNotice(widget, figures))
  const widgets = await mapInTurns(shown, ({ widget, arranged }) => resolveWidget(widget, arranged, figures))
  const quickActions = getAuthorizedQuickActions(viewer)
  const alerts = getAuthorizedAlerts(viewer, figures)
  const counts = getAuthorizedCounts(viewer, figures)
  return {
    year: shownYear(figures, today),
    widgets,
    allAuthorizedWidgets: widgetsInOrder.map(({ arranged }) => arranged),
    kpis: keyFigures(widgets.map(({ id, data }) => [id, data.value])),
    counts,
    quickActions,
    alerts,
    seesChart: CHART_WIDGETS.every((widget) => canUserAccessWidget(viewer, widget)),
    isCleanState: Object.values(counts).every((count) => count === 0),
    userRoleSummary: {
      userId: user.id,
      userName: user.name,
      isSuperAdmin: Boolean(user.is_super_admin),
      roles: roles.map(({ code }) => code),
    },
  }
}

function shownYear({ companyId, year, lacksOpening }: FiscalFigures, today: string): ShownYear | null {
  const shown = year()
  if (!shown) return null
  const working = getActiveFiscalYearRecord(companyId)
  const { name, start_date, end_date } = shown
  const workingYear = working && working.id !== shown.id ? working.name : null
  const missing = missingYear(companyId, today) ?? null
  const turnTo = yearToActivate(companyId, today) ?? null
  return { name, start_date, end_date, workingYear, lacksOpening: lacksOpening(), missing, turnTo }
}

/** The widgets that the user may see, in the user's order, or else in that of the catalogue. */
function arrangedWidgets(viewer: Viewer, companyId: string): { widget: Widget; arranged: ArrangedWidget }[] {
  const preferences = getUserDashboardPreferences(viewer.user.id, companyId)
  return WIDGET_CATALOG.map((widget, position) => {
    const { id, category, titleAr, titleEn, icon } = widget
    const preference = preferences.find(({ widget_id }) => widget_id === id)
    const isVisible = preference?.is_visible !== 0
    const sortOrder = preference?.sort_order ?? (position + 1) * 10
    return { widget, arranged: { id, category, titleAr, titleEn, icon, isVisible, sortOrder } }
  })
    .filter(({ widget }) => canUserAccessWidget(viewer, widget))
    .toSorted((a, b) => a.arranged.sortOrder - b.arranged.sortOrder)
}

/**
 * Computes the notice about earlier years in a step of its own, because that takes as long as the figure
 * itself. The result is cached in `figures`.
 */
function preloadPriorYearNotice(widget: Widget, figures: FiscalFigures): void {
  try {
    widget.priorYearNotice?.[0](figures)
  } catch {
    // Computing the widget meets the same error and reports it.
  }
}

/** An error in one figure becomes part of its widget, so that the other widgets are still shown. */
function resolveWidget(widget: Widget, arranged: ArrangedWidget, figures: FiscalFigures): DashboardWidget {
  const { type, unit, unitEn } = widget
  try {
    return { ...arranged, type, unit, unitEn, data: computeWidget(widget, figures) }
  } catch (error) {
    console.error(`Error computing widget ${widget.id}:`, error)
    return { ...arranged, type, unit, unitEn, data: { value: 0, error: 'تعذر حساب هذا المؤشر.' } }
  }
}
