// The accounts as a list, each with the choice of its line.
import { live } from 'lit-html/directives/live.js';
import { html, nothing, repeat, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { mayWrite } from '../../../frame/browser/state.ts';
import { suitsLine, type TaxLine } from '../../common/returns/tax-lines.ts';
import type { TaxCategory } from '../../common/returns/tax-year.ts';
import { lineOf, mapping, repaintMapping, saveTaxLineMapping } from './line-accounts.ts';
import { shownForm } from './tax-year.ts';

/**
 * Draws the accounts as rows, each with a select that connects it to a line of the return. A
 * select starts with "Not connected" and the line it has, and gets the full choice when the user
 * touches or focuses it. That goes through choosingId and a repaint, so one account at a time
 * carries all its options. A choice is handed to saveTaxLineMapping.
 */
export function accountLines(accounts: readonly TaxCategory[]): TemplateResult {
  return html`<div class="table-wrap"><table class="table">
    <thead><tr><th class="col-number roomy">Number</th><th>Account</th><th class="spare">Type</th>
      <th class="col-amount amount roomy">Amount</th><th class="tax-line-column">Tax line</th></tr></thead>
    <tbody>${repeat(
      accounts,
      // When a row goes, because its account is connected now, the others stay what they are for whoever uses one.
      (account) => account.id,
      (account) => html`<tr><td class="col-number roomy">${account.account_number}</td><td>${account.account_name}</td>
        <td class="spare">${account.account_type}</td>${amountCell(account.total_amount, 'col-amount roomy')}
        <td class="tax-line-column">${lineSelect(account)}</td></tr>`,
    )}</tbody></table></div>`;
}

/** The account whose lines are all there: with those of a thousand accounts the page would be slow. */
let choosingId: number | null = null;

function lineSelect(account: TaxCategory): TemplateResult {
  const { id, account_name: name, account_type: type } = account;
  const chosen = lineOf(account);
  const suggestion = mapping.suggestions.find((each) => each.account_id === id);
  // The live directive compares with the option as it stands in the page, not with what was drawn
  // last. The user's own choice changes the page behind the template's back, and a repaint could
  // otherwise leave it standing against the mapping.
  const option = (line: TaxLine) =>
    html`<option value=${line.key} .selected=${live(line === chosen)}>${line.label}</option>`;
  // The first line of a section speaks for the whole section: if it suits the account's type, all
  // its lines are offered. Sections without lines drop out.
  const sections = shownForm().sections.filter(({ lines }) => lines[0] && suitsLine(type, lines[0]));
  // A click brings pointerdown and then focus. The check lets the second one pass without another
  // repaint, as the options are there already.
  const fill = () => {
    if (choosingId === id) return;
    choosingId = id;
    repaintMapping();
  };
  // "Not connected" has the empty value, which becomes null and so takes the connection away.
  const save = ({ target }: Event) => saveTaxLineMapping(id, (target as HTMLSelectElement).value || null);
  return html`<select class="form-select" aria-label="Tax line of ${name}" ?disabled=${!mayWrite()} @pointerdown=${fill} @focus=${fill} @change=${save}>
      <option value="" .selected=${live(!chosen)}>Not connected</option>
      ${
        choosingId === id
          ? sections.map(({ title, lines }) => html`<optgroup label=${title}>${lines.map(option)}</optgroup>`)
          : chosen
            ? option(chosen)
            : nothing
      }</select>
    ${suggestion ? html`<span class="field-hint">Suggested: ${shownForm().lines.find(({ key }) => key === suggestion.tax_line)?.label}</span>` : nothing}`;
}
