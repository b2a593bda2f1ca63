// What a budget is for. Its year, days and periods are settled when it is created: the amounts are entered for them.
import { sendUnlessChanged } from '../../../frame/browser/changed-meanwhile.ts';
import { html } from '../../../frame/browser/draw.ts';
import { complainAbout, field, fillForm, readForm } from '../../../frame/browser/form.ts';
import { capitalize } from '../../../frame/browser/format.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { type Budget, budgetStatuses, periodTypes } from '../../common/budgets/budgets.ts';
import { budgetsChanged } from '../changes.ts';

/**
 * Asks for a budget's name, year, period type, days, status and notes in one modal, for new
 * budgets as well as existing ones. Opening it hands a budget or null to fill, which keeps it in
 * edited; save then chooses by edited between a PUT for that budget and a POST for a new one.
 * After a POST the new id waits in createdId until the modal closes, and closing it opens the grid
 * of amounts. Both ways of saving end with budgetsChanged, so that other views learn of it.
 */
const modalId = 'budgetModal';

const options = (values: readonly string[]) =>
  values.map((value) => html`<option value=${value}>${capitalize(value)}</option>`);

const modal = mountModal({
  id: modalId,
  title: 'Create Budget',
  body: html`<label class="field"><span>Name</span><input class="form-input" id="budgetName" name="name" maxlength="255" autocomplete="off"></label>
    <fieldset class="form-grid" id="budgetPeriod">
      <label class="field"><span>Fiscal year</span><input class="form-input amount" type="number" id="budgetFiscalYear" name="fiscal_year"
        min="1900" max="2999" step="1" required></label>
      <label class="field"><span>Periods</span><select class="form-select" id="budgetPeriodType" name="period_type">${options(periodTypes)}</select></label>
      <label class="field"><span>First day</span><input class="form-input" type="date" id="budgetStartDate" name="start_date" required></label>
      <label class="field"><span>Last day</span><input class="form-input" type="date" id="budgetEndDate" name="end_date" required></label>
    </fieldset>
    <label class="field" id="budgetStatusField"><span>Status</span><select class="form-select" id="budgetStatus" name="status">${options(budgetStatuses)}</select></label>
    <label class="field"><span>Notes</span><textarea class="form-textarea" id="budgetNotes" name="notes" rows="3"></textarea></label>`,
  onOpen: fill,
  save,
  // The id is taken out of createdId before the grid opens. Otherwise closing the form after a
  // later edit would open the grid of the budget created earlier.
  async onClose() {
    const id = createdId;
    createdId = null;
    // The amounts are what comes next.
    if (id !== null) await (await import('./budget-grid.ts')).openBudgetDetail(id);
  },
});
field('budgetFiscalYear').addEventListener('change', ({ target }) => {
  const { value } = target as HTMLInputElement;
  // A year that isn't four digits leaves the days alone. With 2026 they become 2026-01-01 and
  // 2026-12-31, in place of days chosen before.
  if (/^\d{4}$/.test(value)) fillYear(value);
});

let edited: Budget | null = null;
let createdId: number | null = null;

/** Without a budget it is for a new one. */
export const showCreateBudgetModal = (budget?: Budget): Promise<boolean> => openModal(modalId, budget ?? null);
export const saveBudget = (): Promise<boolean> => saveModal(modalId);

function fill(budget: Budget | null): void {
  edited = budget;
  const year = todayLocal().slice(0, 4);
  fillForm(modal.querySelector('form')!, { ...(budget ?? { fiscal_year: year }) });
  if (!budget) fillYear(year);
  modal.querySelector('.modal-title')!.textContent = budget ? 'Edit Budget' : 'Create Budget';
  // The whole fieldset is locked for an existing budget: year, period type and both days.
  document.querySelector<HTMLFieldSetElement>('#budgetPeriod')!.disabled = budget !== null;
  document.getElementById('budgetStatusField')!.classList.toggle('hidden', budget === null);
}

function fillYear(year: string): void {
  field('budgetStartDate').value = `${year}-01-01`;
  field('budgetEndDate').value = `${year}-12-31`;
}

async function save(request_key: string): Promise<boolean> {
  // The status is split off because the POST goes without it. The PUT adds it again, along with
  // the updated_at that the budget had when the form was opened.
  const { status, ...columns } = readForm(modal.querySelector('form')!);
  if (!columns.name) return complainAbout(field('budgetName'), 'Budget name is required');
  if (edited) {
    const { id, updated_at } = edited;
    const changed = { ...columns, status, updated_at, request_key };
    if (!(await sendUnlessChanged(changed, (body) => request('PUT', `/api/budgets/${id}`, body)))) return false;
    showNotice('Budget updated', 'success');
  } else {
    const { id } = await request<Budget>('POST', '/api/budgets', { ...columns, request_key });
    showNotice('Budget created', 'success');
    // Set for a new budget only, so closing the form after an edit opens no grid.
    createdId = id;
  }
  await budgetsChanged();
  return true;
}
