// What the page offers of plans, forecasts and the company's key figures.
import { type AreaEntry, offer } from '../../frame/browser/entries.ts';
import { updateCount } from '../../frame/browser/main-app/sidebar.ts';
import { state } from '../../frame/browser/state.ts';
import { cfoDocsUrl } from './center/docs-address.ts';
import { countAlerts } from './center/tabs.ts';

/**
 * The imports stand inside functions, so a module is fetched when the function is first called and
 * not with the page. Later calls get the module that is already loaded.
 */
const overview = () => import('./kpis/overview.ts');
const forecast = () => import('./forecast/forecast-screen.ts');
const covenantDetails = () => import('./covenants/covenant-details.ts');
/**
 * Shared by three modals and the published functions, because this one module mounts all three
 * dialogs of the forecast.
 */
const forecastForms = () => import('./forecast/forecast-forms.ts');

/**
 * Ties names to the code that serves them. The ids of the modals must match those that the loaded
 * modules give to mountModal, and the names in offer must match their exports; a renamed function
 * or dialog has to be renamed here too.
 */
export const entry: AreaEntry = {
  views: [
    {
      view: 'cfo-center',
      contentId: 'cfoCenterContent',
      title: 'CFO Center',
      icon: 'trend',
      group: 'Planning',
      // Compared strictly, so the view is also left out while no company is loaded or the flag is
      // missing.
      isOffered: () => state.company?.cfo_center_access === true,
      count: countAlerts,
      load: () => import('./center/center.ts'),
    },
    {
      view: 'budgets',
      contentId: 'budgetsContent',
      title: 'Budgets',
      icon: 'calendar',
      group: 'Planning',
      load: () => import('./budgets/budget-list.ts'),
    },
    {
      view: 'cash-flow-forecast',
      contentId: 'cashFlowForecastContent',
      title: 'Cash Forecast',
      icon: 'cash',
      group: 'Planning',
      // The view in the sidebar loads forecast-view.ts, whereas CFOCashForecast.render below goes
      // to forecast-screen.ts.
      load: () => import('./forecast/forecast-view.ts'),
    },
  ],
  modals: [
    { id: 'budgetModal', load: () => import('./budgets/budget-form.ts') },
    { id: 'budgetDetailModal', load: () => import('./budgets/budget-grid.ts') },
    { id: 'cffForecastModal', load: forecastForms },
    { id: 'cffAdjModal', load: forecastForms },
    { id: 'cffScenarioModal', load: forecastForms },
    { id: 'cfoCovenantModal', load: () => import('./covenants/covenant-editor.ts') },
    { id: 'cfoCovenantDetails', load: covenantDetails },
    { id: 'cfoCovenantTest', load: covenantDetails },
  ],
  quickActions: [
    {
      label: 'Budget',
      group: 'Planning',
      // Calls the form's own function and doesn't go through the modal's id, so the form is loaded
      // at the first click.
      run: async () => (await import('./budgets/budget-form.ts')).showCreateBudgetModal(),
    },
  ],
  published: [
    offer(() => import('./budgets/budget-list.ts'), 'deleteBudget', 'loadBudgets'),
    offer(() => import('./budgets/budget-form.ts'), 'saveBudget', 'showCreateBudgetModal'),
    offer(
      () => import('./budgets/budget-grid.ts'),
      'openBudgetDetail',
      'postBudgetToGl',
      'saveBudgetLines',
      'updateBudgetRowTotals',
    ),
    offer(() => import('./budgets/fund-report.ts'), 'exportBvaCsv', 'renderBudgetVsActualReport'),
    offer(
      forecast,
      'cffExportCsv',
      'cffLoadAccuracy',
      'cffSaveSnapshot',
      'cffSwitchForecast',
      'cffSwitchScenario',
      'loadCashFlowForecast',
    ),
    offer(
      forecastForms,
      'cffDeleteForecast',
      'cffSaveAdjustment',
      'cffSaveForecast',
      'cffSaveScenario',
      'cffShowAdjustmentModal',
      'cffShowForecastModal',
      'cffShowScenarioModal',
    ),
    offer(() => import('./forecast/adjustments-panel.ts'), 'cffDeleteAdjustment'),
  ],
  publishedAtOnce: {
    cfoDocsUrl,
    CFOCenter: {
      // These objects exist at once, but their functions load the module on the first call.
      // Callers therefore get a promise even where the function behind it returns a plain value.
      activate: async (tabKey: string) => (await import('./center/center.ts')).activate(tabKey),
      // Needs no import of its own, since the sidebar's updateCount is already loaded with this
      // entry.
      refreshBadge: () => updateCount('cfo-center'),
    },
    CFOCashForecast: { render: async (pane: HTMLElement) => (await forecast()).render(pane) },
    CFOProfitability: {
      render: async (pane: HTMLElement) => (await import('./profitability/profitability.ts')).render(pane),
    },
    CFOCovenants: {
      render: async (pane: HTMLElement) => (await import('./covenants/covenants.ts')).render(pane),
      // The count is asked of covenant-text.ts, so this call doesn't itself import the whole
      // screen with its styles and listener. Risk and overview likewise keep their counts in a
      // module of their own.
      getAlertCount: async () => (await import('./covenants/covenant-text.ts')).getAlertCount(),
    },
    CFORisk: {
      render: async (pane: HTMLElement) => (await import('./risk/risk.ts')).render(pane),
      getAlertCount: async () => (await import('./risk/alert-count.ts')).getAlertCount(),
    },
    CFOScenarios: { render: async (pane: HTMLElement) => (await import('./scenarios/scenarios.ts')).render(pane) },
    CFOTaxReserve: { render: async (pane: HTMLElement) => (await import('./tax-reserve/tax-reserve.ts')).render(pane) },
    CFOOverview: {
      // Waits for the module first and then for its render, so a failure of either reaches the
      // caller.
      render: async (pane: HTMLElement) => (await overview()).render(pane),
      getAlertCount: async () => (await import('./kpis/alert-count.ts')).getAlertCount(),
    },
  },
};
