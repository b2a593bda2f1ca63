// All budgets of the company.
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { capitalize } from '../../../frame/browser/format.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { mountRecordList } from '../../../frame/browser/record-list.ts';
import { request } from '../../../frame/browser/request.ts';
import type { ListedBudget } from '../../common/budgets/budgets.ts';
import { budgetsChanged, onBudgetsChanged } from '../changes.ts';

/**
 * Lists the budgets as records and leads from each to its form or its grid of amounts. Both are
 * imported when they are first wanted, so showing the list doesn't load them. Opening a row leads
 * to the amounts, while the form has an action of its own. Deleting announces itself through
 * budgetsChanged, the same signal that the list is set to follow.
 */
const openForm = async (budget?: ListedBudget) => (await import('./budget-form.ts')).showCreateBudgetModal(budget);
const openGrid = async ({ id }: ListedBudget) => (await import('./budget-grid.ts')).openBudgetDetail(id);

const list = mountRecordList<ListedBudget>('budgets', {
  records: 'budgets',
  follows: [onBudgetsChanged],
  columns: [
    { title: 'Budget', show: (budget) => budget.name },
    { title: 'Fiscal year', className: 'col-number', show: (budget) => budget.fiscal_year },
    { title: 'From', className: 'col-date roomy', show: (budget) => formatDateDisplay(budget.start_date) },
    { title: 'To', className: 'col-date roomy', show: (budget) => formatDateDisplay(budget.end_date) },
    { title: 'Amounts', className: 'col-number roomy', show: (budget) => budget.line_count },
    { title: 'Entered by', className: 'spare', show: (budget) => budget.created_by_name },
    { title: 'Status', className: 'col-status', show: statusOf },
  ],
  nameOf: (budget) => budget.name,
  // The server answers with a bare array, which is wrapped here as the rows that the list expects.
  read: async () => ({ rows: await request<ListedBudget[]>('GET', '/api/budgets') }),
  open: openGrid,
  rowActions: [
    { text: 'Amounts', icon: 'columns', reads: true, run: (budget) => void openGrid(budget) },
    { text: 'Edit', icon: 'edit', run: (budget) => void openForm(budget) },
    { text: 'Delete', icon: 'delete', isOffered: (budget) => !budget.is_posted, run: ({ id }) => deleteBudget(id) },
  ],
  create: { text: 'New budget', icon: 'add', run: () => openForm() },
  empty: {
    icon: 'calendar',
    title: 'No budgets yet',
    text: 'Plan what each account earns or costs in a month. The CFO center then says which accounts are off, and by how much.',
  },
});

export const loadBudgets = (): Promise<void> => list.load();

/**
 * The change is announced only if deleteRecord reports that it went through. The list offers this
 * for budgets that aren't posted, but the function itself doesn't check that.
 */
export async function deleteBudget(id: number): Promise<void> {
  if (await deleteRecord(`/api/budgets/${id}`, 'budget', 'Delete this budget?')) await budgetsChanged();
}

/**
 * Being posted is a flag beside the status and goes before it: an approved budget that is posted
 * shows as Posted.
 */
function statusOf({ status, is_posted }: ListedBudget): string {
  return is_posted ? 'Posted' : capitalize(status);
}
