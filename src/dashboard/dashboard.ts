import type { Rights } from '../../core/permissions.ts'
import type { SessionUser } from '../access/types.ts'
import { oneByOne } from '../http/turns.ts'
import { getActiveFiscalYearRecord } from '../ledger/fiscal/context.ts'
import { missingYear } from '../ledger/fiscal/missingYear.ts'
import { type YearToTurnTo, yearToTurnTo } from '../ledger/fiscal/otherYear.ts'
import type { DateRange, NamedRange } from '../ledger/fiscal/ranges.ts'
import { type DashboardAlert, getAuthorizedAlerts } from './alerts.ts'
import { type Counts, getAuthorizedCounts } from './counts.ts'
import { type FiscalFigures, fiscalFigures } from './figures.ts'
import { getUserDashboardPreferences } from './preferences.ts'
import { getAuthorizedQuickActions, type QuickAction } from './quickActions.ts'
import { type CompanySummary, getCompanySummary, keyFigures } from './summary.ts'
import {
  CHARTED,
  canUserAccessWidget,
  computeWidget,
  WIDGET_CATALOG,
  type Widget,
  type WidgetData,
} from './widgets.ts'

/** A widget that the user may see, and where he has put it. */
export interface PlacedWidget extends Pick<Widget, 'id' | 'category' | 'titleAr' | 'titleEn' | 'icon'> {
  isVisible: boolean
  sortOrder: number
}

export interface DashboardWidget extends PlacedWidget, Pick<Widget, 'type' | 'unit' | 'unitEn'> {
  /** With an error the figure could not be worked out, and the value means nothing. */
  data: WidgetData | { value: 0; error: string }
}

/** The fiscal year that all figures are of. */
export interface ShownYear extends NamedRange {
  /** What the year is called that the company works in, while it looks at another one. */
  workingYear: string | null
  /** Whether it follows another one, whose balances nobody has brought into it yet. */
  lacksOpening: boolean
  /** The days of the year that nobody has added yet although today lies in it. */
  missing: DateRange | null
  /** The year that holds today, while the company still works in another one. */
  turnTo: YearToTurnTo | null
}

export interface DashboardPayload {
  /** Missing where the company has no years: then the figures are of all times. */
  year: ShownYear | null
  /** What the user sees, in its order. */
  widgets: DashboardWidget[]
  /** What he may choose from, in the same order. */
  allAuthorizedWidgets: PlacedWidget[]
  /** Figures of the widgets that he sees, by names of their own. */
  kpis: Record<string, number>
  counts: Counts
  quickActions: QuickAction[]
  alerts: DashboardAlert[]
  /** Whether he may ask for the monthly chart. To ask without the right is put on record. */
  seesChart: boolean
  /** Whether there is nothing yet of all that he may count. */
  isCleanState: boolean
  userRoleSummary: { userId: string; userName: string; isSuperAdmin: boolean; roles: string[] }
}

/** The user who asks. */
type Viewer = Rights & { user: SessionUser; clientLocalDate: string }

/** What the start screen shows a user or, if nobody asks, how the whole company stands. */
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
  const placed = placedWidgets(viewer, figures.companyId)
  const shown = placed.filter(({ place }) => place.isVisible)
  await oneByOne(shown, ({ widget }) => findLeft(widget, figures))
  const widgets = await oneByOne(shown, ({ widget, place }) => shownWidget(widget, place, figures))
  const quickActions = getAuthorizedQuickActions(viewer)
  const alerts = getAuthorizedAlerts(viewer, figures)
  const counts = getAuthorizedCounts(viewer, figures)
  return {
    year: shownYear(figures, today),
    widgets,
    allAuthorizedWidgets: placed.map(({ place }) => place),
    kpis: keyFigures(widgets.map(({ id, data }) => [id, data.value])),
    counts,
    quickActions,
    alerts,
    seesChart: CHARTED.every((widget) => canUserAccessWidget(viewer, widget)),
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
  const turnTo = yearToTurnTo(companyId, today) ?? null
  return { name, start_date, end_date, workingYear, lacksOpening: lacksOpening(), missing, turnTo }
}

/** The widgets that the user may see, in his order. Where he has not said anything, it is that of the catalogue. */
function placedWidgets(viewer: Viewer, companyId: string): { widget: Widget; place: PlacedWidget }[] {
  const preferences = getUserDashboardPreferences(viewer.user.id, companyId)
  return WIDGET_CATALOG.map((widget, position) => {
    const { id, category, titleAr, titleEn, icon } = widget
    const preference = preferences.find(({ widget_id }) => widget_id === id)
    const isVisible = preference?.is_visible !== 0
    const sortOrder = preference?.sort_order ?? (position + 1) * 10
    return { widget, place: { id, category, titleAr, titleEn, icon, isVisible, sortOrder } }
  })
    .filter(({ widget }) => canUserAccessWidget(viewer, widget))
    .toSorted((a, b) => a.place.sortOrder - b.place.sortOrder)
}

/** What earlier years have left takes as long to find as the figure beside it, and so it has a turn of its own. */
function findLeft({ left }: Widget, figures: FiscalFigures): void {
  try {
    left?.[0](figures)
  } catch {
    // Its widget meets the same error, and says so.
  }
}

/** One figure that fails takes no other with it. */
function shownWidget(widget: Widget, place: PlacedWidget, figures: FiscalFigures): DashboardWidget {
  const { type, unit, unitEn } = widget
  try {
    return { ...place, type, unit, unitEn, data: computeWidget(widget, figures) }
  } catch (error) {
    console.error(`Error computing widget ${widget.id}:`, error)
    return { ...place, type, unit, unitEn, data: { value: 0, error: 'تعذر حساب هذا المؤشر.' } }
  }
}
