// The tax tab of the CFO center: what to set aside for income tax, and what to pay by when.

import { whileBusy } from '../../../frame/browser/busy-button.ts';
import { addStyles, draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell, leadingAmount } from '../../../frame/browser/figures.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { readAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { figureOf, figureText } from '../../../frame/browser/inputs/figure-field.ts';
import { activateHelpTips, HELP_TIPS } from '../../../frame/browser/inputs/help-tips.ts';
import { formatDateDisplay, todayLocal } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { mayWrite } from '../../../frame/browser/state.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import {
  type AccountOption,
  type EntityType,
  type Installment,
  type TaxEstimate,
  type TaxReserve,
  usualFederalRates,
} from '../../common/tax-reserve/tax-reserve.ts';
import { cfoDocsUrl } from '../center/docs-address.ts';
import { dayFields, detailedFigure, fillBody } from '../center/tab-parts.ts';
import styles from './tax-reserve.css' with { type: 'text' };

/**
 * The element that the tab was last drawn into. render sets it before anything else runs, and load
 * looks up the body inside it, so load must not be called before render.
 */
let pane: HTMLElement;
/** The day stays the chosen one while the page lives. */
let asOf: string | undefined;

addStyles(styles);
// The key is the one that the heading in render names in its data-help-tip attribute; the two must
// change together.
HELP_TIPS['cfo-tax-what'] = {
  title: 'What the tax reserve is',
  body: 'Income tax falls due in quarterly instalments, long after the money was earned. The estimate takes your profit before tax times the rate that you set, and puts beside it what you have set aside and paid.',
  link: cfoDocsUrl('tax-reserve'),
};

/**
 * Draws the frame of the tab once and leaves the figures to load. The order matters: the help tip
 * and the body element have to be in the page before activateHelpTips and load go looking for
 * them.
 */
export async function render(element: HTMLElement): Promise<void> {
  pane = element;
  // Today is only the first choice. When the tab is opened again, the day picked earlier through
  // showDay is kept.
  asOf ??= todayLocal();
  draw(
    pane,
    html`<div class="toolbar"><h2 class="section-title">Have we set aside enough for tax? <span data-help-tip="cfo-tax-what"></span></h2>
        <span class="spacer"></span>${dayFields('cfoTaxDate', asOf, showDay)}</div>
      <p class="message message-warning" role="note">${icon('warning')} <strong>ESTIMATE, NOT TAX ADVICE.</strong> These figures are a planning estimate from your books: profit to date × the rate you set. Actual tax depends on deductions, credits, losses carried forward and rules not modelled here. Confirm amounts and due dates with your tax adviser before you pay.</p>
      <div class="stack" id="cfoTaxBody"></div>`,
  );
  activateHelpTips(pane);
  await load();
}

/**
 * Handed to the day fields as their callback. It stores the day and fills only the body again, so
 * the toolbar with those fields isn't redrawn.
 */
function showDay(day: string): Promise<void> {
  asOf = day;
  return load();
}

/**
 * Used for the first drawing, for another day and after saving. Each run asks the server anew,
 * then redraws the estimate and the settings form together.
 */
function load(): Promise<void> {
  const body = pane.querySelector<HTMLElement>('#cfoTaxBody')!;
  // Taken once per run, so that the request belongs to this day even if asOf is changed
  // afterwards.
  const day = asOf!;
  return fillBody(body, {
    async read() {
      const reserve = await readReserve(day);
      // This has to wait for the first answer: the fiscal year, the due dates and the payments in
      // it decide whether last year is asked for at all. An organisation to which the tax doesn't
      // apply costs no second request.
      return { reserve, last: reserve.applicable ? await openOfYearBefore(reserve) : undefined };
    },
    show: ({ reserve, last }) => draw(body, [last ? lastTemplate(last) : nothing, bodyTemplate(reserve)]),
    failure: 'The tax reserve could not be calculated',
  });
}

const readReserve = (day: string) => request<TaxReserve>('GET', `/api/cfo/tax-reserve?asOf=${encodeURIComponent(day)}`);

/** Instalments fall due when the next fiscal year has begun, whose own say nothing of them. */
async function openOfYearBefore(reserve: TaxEstimate): Promise<OpenTax | undefined> {
  // The payments made since for the year before come with this year's reserve, as the older one,
  // asked for as of its own last day, is compared without them.
  const { as_of, fiscal_year, installments, paid_for_year_before: paidSince } = reserve;
  // The last of them is due in the January before this year's first.
  if (as_of > `${installments[0]!.due_date.slice(0, 4)}-01-31`) return undefined;
  // The day before this fiscal year starts lies in the previous one, so the same address answers
  // with last year's instalments. For a year that starts on 2026-01-01 it asks as of 2025-12-31.
  const before = await readReserve(addDays(fiscal_year.start, -1));
  if (!before.applicable) return undefined;
  // The sums are cumulative, so what was paid since is taken off each of them. With 10,000
  // suggested, 7,000 paid by then and 1,000 paid since, 2,000 is open. Instalments due before the
  // chosen day are passed over, and so is a remainder below one cent, which rounding can leave.
  // The first match in the list wins; without one there is no message.
  return before.installments
    .map((each) => ({ ...each, open: each.suggested_cumulative - each.paid_cumulative - paidSince }))
    .find(({ due_date, open }) => due_date >= as_of && open >= 0.01);
}

type OpenTax = Pick<Installment, 'due_date'> & { open: number };

const lastTemplate = ({ due_date, open }: OpenTax) =>
  html`<p class="message">${icon('calendar')} <strong>${formatCurrency(open)}</strong> of last year’s tax is still open, and is due by <strong>${formatDateDisplay(due_date)}</strong>.</p>`;

/**
 * The settings stand beside the estimate in both cases, because the entity type that makes the tax
 * inapplicable is changed there.
 */
function bodyTemplate(reserve: TaxReserve): TemplateResult {
  return html`<div class="tax-layout"><div class="stack">${
    reserve.applicable
      ? estimateTemplate(reserve)
      : html`<div class="empty-state">${icon('tax', 'icon-large')}<strong>Not applicable</strong> <span class="badge">${reserve.entity_label}</span>
          <p>${reserve.explanation}</p><p>If your organisation is not tax-exempt, change the entity type in the settings.</p></div>`
  }</div>${settingsTemplate(reserve)}</div>`;
}

/**
 * Lays out figures that the server has worked out; apart from signs and the choice of words,
 * nothing is calculated here.
 */
function estimateTemplate(estimate: TaxEstimate): TemplateResult {
  const { owed_by, entity_label, rate, fiscal_year: year, gap, basis, full_year_gap } = estimate;
  const whose =
    owed_by === 'company'
      ? 'The company owes this tax.'
      : 'The owners owe this tax; the estimate is what to set aside for them.';
  // The first instalment that isn't met, in the server's order, whether it is already short or
  // still to come. When all are met, the message at the top is left out.
  const next = estimate.installments.find(({ status }) => status !== 'met');
  // The words carry the sign, so amounts are shown without one: a gap of −1,200 reads "Missing"
  // 1,200 in the danger colour, and a gap of 0 counts as "To spare". A loss is shown as the rate
  // times 0, since a negative profit is cut off there.
  return html`${next ? nextTemplate(next) : nothing}
    <dl class="figures">
      ${detailedFigure('Tax to date', leadingAmount(estimate.tax_to_date), `${rate.rate}% of ${formatCurrency(Math.max(0, estimate.pre_tax_profit))}`)}
      ${detailedFigure('Covered', leadingAmount(estimate.covered), 'set aside and paid')}
      ${detailedFigure(gap < 0 ? 'Missing' : 'To spare', leadingAmount(Math.abs(gap)), `whole year: ${full_year_gap < 0 ? 'missing' : 'to spare'} ${formatCurrency(Math.abs(full_year_gap))}`, { className: gap < 0 ? 'text-danger' : 'text-success' })}
      ${detailedFigure('Tax of the whole year', leadingAmount(estimate.tax_full_year), 'if profit goes on like this')}
    </dl>
    <section><h3 class="section-title">Instalments</h3>
      <table class="report-table"><thead><tr><th>Due</th><th class="amount">Suggested</th><th class="amount">Paid</th><th class="amount roomy">Ahead or behind</th><th>Status</th></tr></thead>
        <tbody>${estimate.installments.map(installmentRow)}</tbody></table>
      <p class="text-muted">A quarter each of ${formatCurrency(estimate.required_annual_payment)}: ${estimate.required_how}</p></section>
    <section><h3 class="section-title">How it was worked out</h3>
      <table class="report-table"><tbody>
        <tr><td>Net income, ${formatDateDisplay(year.start)} – ${formatDateDisplay(estimate.as_of)}, ${basis} basis</td>${amountCell(estimate.net_income)}</tr>
        <tr><td>+ Income tax in the books already</td>${amountCell(estimate.income_tax_added_back)}</tr>
        <tr class="report-total"><td>Profit before tax</td>${amountCell(estimate.pre_tax_profit)}</tr>
        <tr><td>Set aside${estimate.reserve_account ? html` <small class="text-muted">${estimate.reserve_account.name}</small>` : nothing}</td>${amountCell(estimate.reserve_balance)}</tr>
        <tr><td>Paid${estimate.payments_account ? html` <small class="text-muted">${estimate.payments_account.name}</small>` : nothing}</td>${amountCell(estimate.payments_total)}</tr>
      </tbody></table>
      <p class="text-muted">${entity_label}. ${whose} ${rate.how}</p></section>`;
}

/** What the owner came for. */
function nextTemplate({ due_date, suggested_cumulative, paid_cumulative, status }: Installment): TemplateResult {
  // Both sums run from the start of the year, so a shortfall of earlier instalments is included:
  // 5,000 suggested and 3,500 paid leave 1,500. Whoever has paid more than suggested sees 0, not a
  // negative amount.
  const open = html`<strong>${formatCurrency(Math.max(0, suggested_cumulative - paid_cumulative))}</strong>`;
  const date = html`<strong>${formatDateDisplay(due_date)}</strong>`;
  // estimateTemplate passes no met instalment, so whatever isn't short is still to be paid, be it
  // due soon or upcoming.
  return status === 'short'
    ? html`<p class="message message-error">${icon('warning')} ${open} of the instalment due ${date} is missing.</p>`
    : html`<p class="message">${icon('calendar')} Pay ${open} by ${date} to keep up with the instalments.</p>`;
}

/**
 * Being a Record over the status type, it won't compile if a status is added there without a class
 * and a text here.
 */
const statuses: Record<Installment['status'], [className: string, text: string]> = {
  met: ['status status-paid', 'Met'],
  short: ['status status-refused', 'Short'],
  due_soon: ['status status-soon', 'Due soon'],
  upcoming: ['status status-draft', 'Upcoming'],
};

/**
 * Suggested and paid are those of this instalment alone, while the last amount is cumulative. It
 * may therefore differ from paid less suggested in the same row.
 */
function installmentRow(row: Installment): TemplateResult {
  const { label, due_date, nominal_due_date, moved_for_weekend_or_holiday: isMoved, status } = row;
  const [className, text] = statuses[status];
  // Explains the asterisk that the row puts behind a moved date; other rows get no title.
  const title = isMoved ? `Moved from ${formatDateDisplay(nominal_due_date)}, a weekend or holiday` : nothing;
  return html`<tr><td class="tax-due" title=${title}>${label} · ${formatDateDisplay(due_date)}${isMoved ? ' *' : ''}</td>${amountCell(row.suggested)}${amountCell(row.paid)}
    ${amountCell(row.gap_cumulative, 'roomy')}<td><span class=${className}>${text}</span></td></tr>`;
}

/**
 * The form keeps no state beyond the entity type below. What is typed stays in the inputs until
 * save reads them by their ids, so the ids here and in save must match.
 */
function settingsTemplate({ settings, account_options: accounts, entity_types: types }: TaxReserve): TemplateResult {
  // The type chosen before the current change. By the time the change event arrives, the select
  // already holds the new one, so the old has to be remembered here.
  let type = settings.entity_type;
  const choose = ({ target }: Event) => {
    const federal = field('cfoTaxFederal');
    // Must come before type is replaced, as it compares with the usual rate of the old type. If
    // the usual rates were 21 and 24, a field showing 21 would turn to 24, while an 18 typed by
    // hand would stay.
    const isUsual = federal.value === figureText(usualFederalRates[type].rate);
    type = (target as HTMLSelectElement).value as EntityType;
    // A rate that somebody has entered stays.
    if (isUsual) federal.value = figureText(usualFederalRates[type].rate);
    // The rate fields are only hidden, not removed, so save still finds and sends them.
    document.getElementById('cfoTaxRates')!.classList.toggle('hidden', type === 'nonprofit');
  };
  const rate = (id: string, label: string, value: number | null, hint = '') =>
    html`<label class="field"><span>${label}</span><input class="form-input amount figure-field" id=${id} value=${figureText(value)} placeholder=${hint} autocomplete="off"></label>`;
  // "None" has an empty value, which save turns into null.
  const picker = (id: string, label: string, options: readonly AccountOption[], chosen: number | null) =>
    html`<label class="field"><span>${label}</span><select class="form-select" id=${id} name=${id}><option value="">None</option>${options.map(
      (each) => html`<option value=${each.id} ?selected=${each.id === chosen}>${each.name}</option>`,
    )}</select></label>`;
  // A disabled fieldset disables every control in it, the submit button included, so people
  // without the right to write can read the settings but not send them.
  return html`<form class="card stack" aria-label="Tax settings" @submit=${save}><fieldset class="stack" ?disabled=${!mayWrite()}>
    <h3 class="section-title">Settings</h3>
    ${settings.saved ? nothing : html`<p class="text-muted">Not saved yet: the usual rates of this entity type are assumed.</p>`}
    <label class="field"><span>Entity type</span><select class="form-select" id="cfoTaxEntity" @change=${choose}>${types.map(
      ({ key, label }) => html`<option value=${key} ?selected=${key === settings.entity_type}>${label}</option>`,
    )}</select></label>
    <div class="stack ${settings.entity_type === 'nonprofit' ? 'hidden' : ''}" id="cfoTaxRates">
      ${rate('cfoTaxFederal', 'Federal rate, %', settings.federal_rate)}
      ${rate('cfoTaxState', 'State rate, %', settings.state_rate)}
      ${rate('cfoTaxOverride', 'Effective rate, %', settings.effective_rate_override, 'in place of both')}
    </div>
    ${picker('cfoTaxReserveAccount', 'Where you set it aside', accounts.reserve, settings.reserve_account_id)}
    ${picker('cfoTaxPaymentsAccount', 'Where you post tax payments', accounts.payments, settings.estimated_payments_account_id)}
    <label class="field"><span>Last year’s tax</span><input class="form-input amount amount-field" id="cfoTaxPrior" inputmode="decimal"
      value=${settings.safe_harbor_prior_year_tax === null ? '' : settings.safe_harbor_prior_year_tax.toFixed(2)} autocomplete="off"></label>
    <p class="text-danger" id="cfoTaxError" role="status"></p>
    <button type="submit" class="btn btn-primary writes">Save settings</button></fieldset></form>`;
}

/**
 * Checks the fields in turn and stops at the first problem, so nothing is sent unless every check
 * has passed.
 */
async function save(event: SubmitEvent): Promise<void> {
  // Without this the browser would submit the form itself and leave the page.
  event.preventDefault();
  const problem = document.getElementById('cfoTaxError')!;
  problem.replaceChildren();
  // Filled in the order of the list below, and read by position in the body: federal, state,
  // effective. Reordering the list would send rates under the wrong names.
  const rates: (string | null)[] = [];
  for (const [id, label] of [
    ['cfoTaxFederal', 'Federal rate'],
    ['cfoTaxState', 'State rate'],
    ['cfoTaxOverride', 'Effective rate'],
  ] as const) {
    const { value } = field(id);
    const rate = value.trim() === '' ? null : figureOf(field(id));
    // An empty field is allowed and goes out as null. Text that yields no figure is refused, as is
    // 101 or −1; 0 and 100 pass.
    if (value.trim() !== '' && !(rate !== null && Number(rate) >= 0 && Number(rate) <= 100)) {
      complainAbout(field(id), `${label} must be a percentage from 0 to 100.`);
      return;
    }
    rates.push(rate);
  }
  // Number('') is 0, which becomes null, so "None" is sent as no account, while '12' becomes 12.
  const [reserve_account_id, estimated_payments_account_id] = ['cfoTaxReserveAccount', 'cfoTaxPaymentsAccount'].map(
    (id) => Number(field(id).value) || null,
  );
  // The first condition lets both stay at "None"; two nulls would otherwise count as the same
  // account.
  if (reserve_account_id && reserve_account_id === estimated_payments_account_id) {
    problem.textContent = 'Choose different accounts for the reserve and for estimated payments.';
    return;
  }
  // A blank field is sent as null, not as a tax of 0.
  const prior = field('cfoTaxPrior').value.trim() === '' ? null : readAmountField(field('cfoTaxPrior'));
  const body = {
    entity_type: field('cfoTaxEntity').value,
    ...{ federal_rate: rates[0], state_rate: rates[1], effective_rate_override: rates[2] },
    ...{ reserve_account_id, estimated_payments_account_id },
    safe_harbor_prior_year_tax: prior === null ? null : centsToDecimal(prior),
  };
  const button = event.submitter as HTMLButtonElement;
  try {
    await whileBusy(button, 'Saving…', () => request('PUT', '/api/cfo/tax-reserve/settings', body));
  } catch (error) {
    // Returning here skips the notice and the reload, so what was typed stays in the form for
    // another try.
    problem.textContent = (error as Error).message || 'Could not save the settings.';
    return;
  }
  showNotice('Tax reserve settings saved', 'success');
  // The estimate depends on the settings just saved, so it is fetched again rather than patched in
  // the page.
  await load();
}
