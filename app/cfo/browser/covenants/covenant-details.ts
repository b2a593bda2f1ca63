// Explains a covenant's figure: how it was worked out, from which accounts, and what it was at each test. Records tests.
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { complainAbout, field, fillForm, readForm } from '../../../frame/browser/form.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { figureOf } from '../../../frame/browser/inputs/figure-field.ts';
import { formatDateDisplay, todayLocal } from '../../../frame/browser/local-dates.ts';
import { closeModal, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { rowButton } from '../../../frame/browser/records/row-button.ts';
import { request } from '../../../frame/browser/request.ts';
import { componentRows, statusWords } from '../../common/covenants/component-rows.ts';
import type { CovenantStatus, CovenantTest } from '../../common/covenants/covenants.ts';
import { covenantsChanged } from '../changes.ts';
import { sourceTexts } from './covenant-editor.ts';
import { actualOf, fmt, statusClasses } from './covenant-text.ts';

/**
 * The covenant in the open details dialog. It is set on opening, and read again when the tests are
 * reloaded or one is deleted.
 */
let shown: CovenantStatus;

const details = mountModal({
  id: 'cfoCovenantDetails',
  title: 'Covenant',
  size: 'medium',
  body: html`<div class="stack" id="covDetails"></div>`,
  async onOpen(covenant: CovenantStatus) {
    // Must come before fillDetails, which takes no argument and reads the covenant from here.
    shown = covenant;
    details.querySelector('.modal-title')!.textContent = covenant.name;
    details.querySelector('.modal-subtitle')!.textContent = covenant.lender;
    await fillDetails();
  },
});

/**
 * Asks for the tests anew each time, and redraws all three sections. The calculation and the
 * accounts come from the covenant that was handed over on opening, so only the history can differ
 * after a test is deleted.
 */
async function fillDetails(): Promise<void> {
  const { tests } = await request<{ tests: CovenantTest[] }>('GET', `/api/cfo/covenants/${shown.id}/tests`);
  draw(document.getElementById('covDetails')!, [calculation(shown), accounts(shown), history(tests)]);
}

/**
 * A little under a year, so that 365 or 366 days count as whole, while a period of 300 days gets
 * the note about being shorter.
 */
const wholeYearDays = 360;

/**
 * Lists the parts of the figure, then the figure itself, then the period in words. Without a
 * single part to list, the section is left out.
 */
function calculation(covenant: CovenantStatus): TemplateResult | typeof nothing {
  const { metric, metric_label: label, metric_formula: formula, components, as_of: day } = covenant;
  // Keeps a part that is zero, and drops one that is missing or null. A metric without any rows of
  // its own ends up with an empty list.
  const rows = (componentRows[metric] ?? []).filter(({ key }) => typeof components[key] === 'number');
  if (rows.length === 0) return nothing;
  const { ttmFrom, periodDays, averageOf } = components;
  // A missing periodDays becomes NaN, and NaN is not less than anything, so the period is then not
  // called short.
  const isShort = Number(periodDays) < wholeYearDays;
  return html`<section><h3 class="section-title">How it was calculated</h3>
    <table class="report-table"><tbody>${rows.map(
      ({ key, label: name, isSubtotal }) =>
        html`<tr class=${isSubtotal ? 'report-total' : ''}><td>${name}</td><td class="amount">${formatCurrency(Number(components[key]))}</td></tr>`,
    )}<tr class="report-subresult"><td>${label}</td><td class="amount">${actualOf(covenant)}</td></tr></tbody></table>
    <p class="text-muted">${
      ttmFrom
        ? `Trailing 12 months: after ${formatDateDisplay(String(ttmFrom))} through ${formatDateDisplay(day)}${
            isShort ? ' (shorter because the books start later; figures are not annualized)' : ''
          }. `
        : ''
    }${
      averageOf
        ? `The covenant value is the average of the 12 month-ends ending ${formatDateDisplay(day)}; the figures above are at ${formatDateDisplay(day)}. `
        : ''
    }${formula}.</p></section>`;
}

/**
 * Shows for each role which accounts went into the figure and how each was found. A role without
 * accounts stays in the list and reads "None", so that a part counted as nothing can be noticed.
 */
function accounts(covenant: CovenantStatus): TemplateResult | typeof nothing {
  const roles = Object.values(covenant.accounts);
  if (roles.length === 0) return nothing;
  // The details are closed before the editor opens, and the editor gets the same covenant object
  // that is shown here.
  const edit = async () => {
    await closeModal('cfoCovenantDetails');
    await openModal('cfoCovenantModal', covenant);
  };
  return html`<section><h3 class="section-title">Accounts used</h3>
    <dl class="facts covenant-accounts-used">${roles.map(
      ({
        label,
        mapped,
        accounts: used,
      }) => html`<div><dt>${label}${mapped ? html`<br><small>chosen by you</small>` : nothing}</dt>
        <dd>${
          used.length === 0
            ? 'None'
            : used.map(
                ({ number, name, source }) =>
                  html`<div>${[number, name].filter(Boolean).join(' · ')} <small class="text-muted">(${sourceTexts[source]})</small></div>`,
              )
        }</dd></div>`,
    )}</dl>
    <button type="button" class="btn btn-quiet writes" @click=${edit}>Change accounts</button></section>`;
}

function history(tests: readonly CovenantTest[]): TemplateResult {
  if (tests.length === 0)
    return html`<section><h3 class="section-title">Recorded tests</h3><p class="text-muted">None yet. A recorded test keeps what was measured on its day, whatever is corrected later.</p></section>`;
  // Stops when deleteRecord does not report success, so nothing is redrawn then. Otherwise this
  // dialog is refreshed first, and the other lists are told afterwards.
  const remove = async ({ id, test_date }: CovenantTest) => {
    const question = `Delete the test of ${formatDateDisplay(test_date)}?`;
    if (!(await deleteRecord(`/api/cfo/covenants/${shown.id}/tests/${id}`, 'test', question))) return;
    await fillDetails();
    await covenantsChanged();
  };
  // The last test received comes first; toReversed makes a copy and leaves the given array as it
  // was. The threshold in each row is the one kept with that test, which may differ from the
  // covenant's present one, while the unit is taken from the covenant. A test without a value gets
  // a dash.
  return html`<section><h3 class="section-title">Recorded tests</h3>
    <table class="report-table"><thead><tr><th>Date</th><th class="amount">Value</th><th class="amount">Threshold</th><th>Result</th><th class="roomy">Notes</th><th><span class="visually-hidden">Actions</span></th></tr></thead>
    <tbody>${tests.toReversed().map(
      (test) => html`<tr><td>${formatDateDisplay(test.test_date)}</td>
        <td class="amount">${test.value === null ? '—' : fmt(test.value, shown.unit)}</td><td class="amount">${fmt(test.threshold, shown.unit)}</td>
        <td><span class=${statusClasses[test.status]}>${statusWords[test.status]}</span></td><td class="roomy">${test.notes}</td>
        <td class="writes">${rowButton('delete', 'Delete', () => remove(test), `Delete the test of ${test.test_date}`)}</td></tr>`,
    )}</tbody></table></section>`;
}

/**
 * Kept apart from the covenant of the details dialog, because this dialog is opened with a
 * covenant of its own.
 */
let tested: CovenantStatus;

/**
 * The value field has no name: save reads it by its id, and only for a covenant whose figure is
 * entered by hand.
 */
const testModal = mountModal({
  id: 'cfoCovenantTest',
  title: 'Record test',
  size: 'small',
  body: html`<label class="field"><span>Test date</span><input class="form-input" type="date" id="covTestDate" name="test_date" required></label>
    <label class="field" id="covTestValueField"><span>Value</span><input class="form-input amount figure-field" id="covTestValue" autocomplete="off"></label>
    <p class="text-muted" id="covTestHint">The figure is measured from the books as of that date, and kept.</p>
    <label class="field"><span>Notes</span><textarea class="form-textarea" name="notes" rows="2"></textarea></label>`,
  onOpen(covenant: CovenantStatus) {
    tested = covenant;
    testModal.querySelector('.modal-subtitle')!.textContent = covenant.name;
    const { next_test_date: next } = covenant;
    // A test that is overdue is offered on its planned date: with 31 March planned and 10 April
    // today, 31 March is filled in. A planned date still to come, or none, gives today. Both dates
    // are year-month-day texts, which compare in order of time.
    fillForm(testModal.querySelector('form')!, { test_date: next && next < todayLocal() ? next : todayLocal() });
    // The value field and the hint exclude each other: either a person enters the figure, or it is
    // measured from the books.
    const isEntered = covenant.source === 'entered';
    document.getElementById('covTestValueField')!.classList.toggle('hidden', !isEntered);
    document.getElementById('covTestHint')!.classList.toggle('hidden', isEntered);
  },
  async save() {
    const values = readForm(testModal.querySelector('form')!);
    // Null for a covenant measured from the books, where the request carries only the date and the
    // notes.
    const value = tested.source === 'entered' ? figureOf(field('covTestValue')) : null;
    if (tested.source === 'entered' && !value)
      return complainAbout(field('covTestValue'), 'Enter the value that was tested.');
    // Whether the test was passed comes back with the answer; the notice words that status and
    // does not work it out here.
    const { test } = await request<{ test: CovenantTest }>('POST', `/api/cfo/covenants/${tested.id}/tests`, {
      ...values,
      value,
    });
    showNotice(`Test recorded: ${statusWords[test.status].toLowerCase()}`, 'success');
    // Not awaited, so the dialog need not wait until the lists have reloaded.
    void covenantsChanged();
    return true;
  },
});
