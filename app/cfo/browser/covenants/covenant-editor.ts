// Enters a covenant as the loan agreement has it, and the accounts that its figure is made of.
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { sendUnlessChanged } from '../../../frame/browser/changed-meanwhile.ts';
import { draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { complainAbout, field, fillForm, readForm } from '../../../frame/browser/form.ts';
import { capitalize } from '../../../frame/browser/format.ts';
import { figureOf, figureText } from '../../../frame/browser/inputs/figure-field.ts';
import { closeModal, markModalSaved, mountModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import {
  type AccountMap,
  type AccountRole,
  type Covenant,
  type CovenantOptions,
  customUnits,
  measurements,
  operators,
  type RoleChoice,
  type RoleSource,
  testFrequencies,
} from '../../common/covenants/covenants.ts';
import { covenantsChanged } from '../changes.ts';
import { loadOptions } from './covenant-text.ts';

/**
 * Written in brackets behind an account's name, here and in the details dialog. The Record type
 * demands a text for every source, so a new source does not compile until it has one.
 */
export const sourceTexts: Record<RoleSource, string> = {
  loan_manager: 'on a loan on file',
  account_type: 'by its type',
  name: 'by its name',
  mapped: 'chosen by you',
};

const measurementTexts = { point_in_time: 'On the day', trailing_12m: 'Average of 12 month-ends' };
/**
 * Makes the options of a select; without a function for the text, the value itself is shown with a
 * capital.
 */
const choices = (values: readonly string[], text: (value: string) => string = capitalize) =>
  values.map((value) => html`<option value=${value}>${text(value)}</option>`);
const operatorTexts: Record<string, string> = {
  '>=': 'At least',
  '<=': 'At most',
  '>': 'More than',
  '<': 'Less than',
};

/**
 * The covenant being edited, or null while one is added. It decides between PUT and POST in save,
 * and whose account choices are drawn.
 */
let edited: Covenant | null = null;
let options: CovenantOptions;
/**
 * The metric that the operator on screen belongs to. drawMetric compares with it to tell a real
 * change of metric from a first drawing.
 */
let drawnMetric = '';

/**
 * Threshold and margin have no name in the form, so they are filled and read by id as figures. The
 * functions handed over here are declared further down, which works because function declarations
 * are hoisted.
 */
const modal = mountModal({
  id: 'cfoCovenantModal',
  title: 'Covenant',
  size: 'medium',
  body: html`<div class="form-grid">
      <label class="field"><span>Lender</span><input class="form-input" id="covLender" name="lender" maxlength="200" autocomplete="off"></label>
      <label class="field"><span>Loan account</span><select class="form-select" id="covLoan" name="loan_account_id"></select></label>
      <label class="field wide"><span>What is measured</span><select class="form-select" id="covMetric" name="metric"></select></label>
      <p class="text-muted wide" id="covHelp"></p>
      <label class="field"><span>Name</span><input class="form-input" id="covName" name="name" maxlength="200" autocomplete="off" placeholder="As in the agreement"></label>
      <label class="field" id="covMeasurementField"><span>Measured</span><select class="form-select" name="measurement">${choices(measurements, (value) => measurementTexts[value as keyof typeof measurementTexts])}</select></label>
      <label class="field" id="covUnitField"><span>Unit</span><select class="form-select" name="custom_unit">${choices(customUnits)}</select></label>
      <label class="field"><span>Must be</span><select class="form-select" id="covOperator" name="operator">${choices(operators, (value) => operatorTexts[value]!)}</select></label>
      <label class="field"><span>Threshold</span><input class="form-input amount figure-field" id="covThreshold" autocomplete="off"></label>
      <label class="field"><span>Tested</span><select class="form-select" name="test_frequency">${choices(testFrequencies)}</select></label>
      <label class="field"><span>Next test</span><input class="form-input" type="date" name="next_test_date"></label>
      <label class="field"><span>Warn within, % of the threshold</span><input class="form-input amount figure-field" id="covMargin" placeholder="10" autocomplete="off"></label>
      <label class="field wide"><span>Notes</span><textarea class="form-textarea" name="notes" rows="2"></textarea></label>
    </div>
    <label class="checkbox" id="covActiveField"><input type="checkbox" name="active"> Active</label>
    <div id="covRoles"></div>`,
  footer: html`<button type="button" class="btn btn-quiet" id="covDelete" @click=${deleteCovenant}>Delete</button>
    <span class="spacer"></span><button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary">Save</button>`,
  onOpen: fill,
  save,
});
// Comes after mountModal, since the select must exist before a listener can be attached to it.
field('covMetric').addEventListener('change', drawMetric);

const show = (id: string, isShown: boolean) => document.getElementById(id)!.classList.toggle('hidden', !isShown);

/**
 * The order matters: the options are loaded and both selects drawn before the form is filled,
 * because a select cannot take a value it has no option for. drawMetric comes last, since it reads
 * the metric that was filled in.
 */
async function fill(covenant?: Covenant): Promise<void> {
  edited = covenant ?? null;
  options = await loadOptions();
  modal.querySelector('.modal-title')!.textContent = covenant ? 'Edit covenant' : 'Add covenant';
  draw(
    document.getElementById('covMetric')!,
    options.metrics.map(({ key, label }) => html`<option value=${key}>${label}</option>`),
  );
  // Debt accounts come first, and within each group the order received is kept, as the sort is
  // stable. toSorted works on a copy, because the options are shared with whoever else called
  // loadOptions.
  draw(document.getElementById('covLoan')!, [
    html`<option value="">None</option>`,
    ...options.loanAccounts
      .toSorted((one, other) => Number(other.isDebt) - Number(one.isDebt))
      .map(({ id, number, name }) => html`<option value=${id}>${[number, name].filter(Boolean).join(' · ')}</option>`),
  ]);
  const fresh = { metric: 'dscr', test_frequency: 'quarterly', measurement: 'point_in_time', active: true };
  // With the saved metric here, drawMetric sees no change and leaves the saved operator alone. For
  // a new covenant nothing matches, so the operator of the first metric is filled in.
  drawnMetric = covenant?.metric ?? '';
  fillForm(modal.querySelector('form')!, { ...(covenant ?? fresh) });
  field('covThreshold').value = figureText(covenant?.threshold ?? null);
  field('covMargin').value = figureText(covenant?.warn_margin_pct ?? null);
  show('covActiveField', covenant !== undefined);
  show('covDelete', covenant !== undefined);
  // Called by hand, because setting a select's value from code fires no change event.
  drawMetric();
}

/** The operator that was chosen stays as long as the metric does. */
function drawMetric(): void {
  // The select was drawn from this same list, so its value is found again.
  const metric = options.metrics.find(({ key }) => key === field('covMetric').value)!;
  document.getElementById('covHelp')!.textContent = `${metric.help} ${metric.formula}.`;
  // The unit is asked only for a figure entered by hand, and the way of measuring only for a
  // balance.
  show('covUnitField', metric.kind === 'entered');
  show('covMeasurementField', metric.kind === 'balance');
  if (metric.key !== drawnMetric) field('covOperator').value = metric.operator;
  drawnMetric = metric.key;
  field('covThreshold').placeholder = metric.example ? `e.g. ${metric.example}` : '';
  // The saved account choices count only for the metric they were saved with. Under another metric
  // every role starts on automatic; going back to the saved metric brings its choices back.
  const map = edited?.metric === metric.key ? edited.account_map : {};
  draw(
    document.getElementById('covRoles')!,
    metric.roles.length === 0
      ? nothing
      : html`<h3 class="section-title">Accounts used</h3>
        <p class="text-muted">Your chart of accounts does not mark interest, depreciation or loans by type, so accounts are suggested by type and name. Check them; choose your own wherever the suggestion is wrong.</p>
        ${metric.roles.map((role) => roleTemplate(role, options.roles[role], map))}`,
  );
}

/**
 * Serves two purposes: how many accounts the "Uses" line names, and above how many candidates a
 * filter box appears.
 */
const mostNamed = 8;

/**
 * Draws both ways of choosing accounts at once and hides one of them. No entry in the map means
 * automatic; an empty list is still a choice, so it opens on "Choose accounts" with nothing
 * ticked.
 */
function roleTemplate(role: AccountRole, choice: RoleChoice, map: AccountMap): TemplateResult {
  const chosen = map[role];
  // Without a choice of one's own the suggested accounts are ticked, so switching to "Choose
  // accounts" starts from the suggestion.
  const ticked = new Set(chosen ?? choice.detected);
  // Ticked accounts go first, then suggested ones, then the rest, so that what counts is visible
  // without scrolling through the chart.
  const place = ({ id, detected }: RoleChoice['candidates'][0]) => (ticked.has(id) ? 0 : detected ? 1 : 2);
  const candidates = choice.candidates.toSorted((one, other) => place(one) - place(other));
  const found = choice.candidates.filter(({ detected }) => detected);
  // With 11 accounts found, 8 are named and "and 3 more" follows; with 8 or fewer this is zero or
  // negative and nothing is added.
  const further = found.length - mostNamed;
  const uses =
    found.length === 0
      ? role === 'rent'
        ? 'None (rent is only counted when you choose it).'
        : 'Nothing found automatically.'
      : `Uses: ${found
          .slice(0, mostNamed)
          .map(({ name, detected }) => `${name} (${sourceTexts[detected!]})`)
          .join(', ')}${further > 0 ? `, and ${further} more` : ''}`;
  // Only hides and shows. The ticks stay as they are, so switching to automatic and back loses
  // none of them.
  const change = ({ target }: Event) => {
    const group = (target as Element).closest('fieldset')!;
    const isOwn = (target as HTMLInputElement).value === 'own';
    group.querySelector('.covenant-uses')!.classList.toggle('hidden', isOwn);
    group.querySelector('.covenant-own')!.classList.toggle('hidden', !isOwn);
  };
  // Hides the labels that do not contain the text, in lower case on both sides. A ticked account
  // that is filtered away stays ticked, and readRoles still finds it.
  const filter = ({ target }: Event) => {
    const wanted = (target as HTMLInputElement).value.trim().toLowerCase();
    for (const label of (target as Element)
      .closest('fieldset')!
      .querySelectorAll<HTMLElement>('.covenant-accounts > label'))
      label.classList.toggle('hidden', !label.dataset.text!.includes(wanted));
  };
  // The role is part of the name, so that each role has its own pair of radio buttons. The prefix
  // "role-" is also what save goes by to leave them out of the request.
  const radio = (value: string, text: string, isOn: boolean) =>
    html`<label class="checkbox"><input type="radio" name=${`role-${role}`} value=${value} ?checked=${isOn} @change=${change}> ${text}</label>`;
  return html`<fieldset class="covenant-role" data-role=${role}><legend class="visually-hidden">${choice.label}</legend>
    <strong>${choice.label}</strong><p class="text-muted">${choice.help}</p>
    <div class="toolbar">${radio('auto', 'Automatic', !chosen)}${radio('own', 'Choose accounts', Boolean(chosen))}</div>
    <p class="covenant-uses ${chosen ? 'hidden' : ''}">${uses}</p>
    <div class="covenant-own ${chosen ? '' : 'hidden'}">
      ${
        candidates.length > mostNamed
          ? html`<input type="search" class="form-input" placeholder="Filter accounts" aria-label="Filter ${choice.label} accounts" @input=${filter}>`
          : nothing
      }
      <div class="covenant-accounts">${
        candidates.length === 0
          ? html`<p class="text-muted">No accounts of a suitable type.</p>`
          : candidates.map(({ id, number, name, type, active, detected }) => {
              const text = [number, name].filter(Boolean).join(' · ');
              return html`<label class="checkbox" data-text=${text.toLowerCase()}><input type="checkbox" value=${id} ?checked=${ticked.has(id)}>
                <span>${text}${active ? '' : ' (inactive)'} <small class="text-muted">${type}${detected ? ' · suggested' : ''}</small></span></label>`;
            })
      }</div></div></fieldset>`;
}

/** Null finds the accounts by itself; an empty list takes the role out. */
function readRoles(): Record<string, number[] | null> {
  const groups = [...modal.querySelectorAll<HTMLElement>('fieldset[data-role]')];
  return Object.fromEntries(
    groups.map((group) => {
      // The ticks are sent only under "Choose accounts". Under automatic the hidden boxes may well
      // be ticked, but the role is sent as null.
      const isOwn = group.querySelector<HTMLInputElement>('input[value="own"]')!.checked;
      const ticked = [...group.querySelectorAll<HTMLInputElement>('input[type="checkbox"]:checked')];
      return [group.dataset.role!, isOwn ? ticked.map(({ value }) => Number(value)) : null];
    }),
  );
}

/**
 * Checks the lender and the threshold first, and sends nothing if either is lacking. The
 * request_key is passed in by the caller and goes along in the body.
 */
async function save(request_key: string): Promise<boolean> {
  const values = readForm(modal.querySelector('form')!);
  if (!values.lender) return complainAbout(field('covLender'), 'Name the lender.');
  const threshold = figureOf(field('covThreshold'));
  if (!threshold) return complainAbout(field('covThreshold'), 'Enter the threshold from the loan agreement.');
  // Later entries replace earlier ones of the same name, so the converted values win over the raw
  // texts of the form. A margin left empty is sent as 10, the figure its placeholder shows. "None"
  // as the loan account becomes 0 as a number, and so null.
  const body = {
    ...Object.fromEntries(Object.entries(values).filter(([name]) => !name.startsWith('role-'))),
    ...{
      threshold,
      warn_margin_pct: figureOf(field('covMargin')) || 10,
      next_test_date: values.next_test_date || null,
    },
    ...{ loan_account_id: Number(values.loan_account_id) || null, account_map: readRoles(), request_key },
  };
  // An existing covenant is sent with the updated_at it was loaded with, by which a change made
  // meanwhile can be told. If sendUnlessChanged does not succeed, false is returned and neither
  // the notice nor the announcement follows.
  if (edited) {
    const { id, updated_at } = edited;
    const send = (sent: object) => request('PUT', `/api/cfo/covenants/${id}`, sent);
    if (!(await sendUnlessChanged({ ...body, updated_at }, send))) return false;
  } else await request('POST', '/api/cfo/covenants', body);
  showNotice(edited ? 'Covenant saved' : 'Covenant added', 'success');
  void covenantsChanged();
  return true;
}

/**
 * The button is hidden while a covenant is being added, so there is an edited one here.
 */
async function deleteCovenant(): Promise<void> {
  const question = `Delete "${edited!.name}"? Its recorded tests go with it.`;
  if (!(await deleteRecord(`/api/cfo/covenants/${edited!.id}`, 'covenant', question))) return;
  // Marked as saved before closing, since whatever was still typed in the form belongs to a
  // covenant that is gone.
  markModalSaved('cfoCovenantModal');
  await closeModal('cfoCovenantModal');
  await covenantsChanged();
}
