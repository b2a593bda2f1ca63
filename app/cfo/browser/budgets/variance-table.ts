// The accounts of a budget beside what became of them. What is off by much is marked, and can be explained.
import { type Content, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { rowButton } from '../../../frame/browser/records/row-button.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import type { BudgetAgainstActual, VarianceRow } from '../../common/budgets/budgets.ts';
import { isOverThreshold, toneOf, varianceGroups } from './variance-rules.ts';
import { cfoBva, commentOf, signed } from './variance-state.ts';

/**
 * What the table hands back to its owner. It changes no state itself, so a click shows only once
 * the owner has acted and drawn again.
 */
interface VarianceActions {
  openEntries(row: VarianceRow): unknown;
  /** Null closes the box. */
  editComment(accountId: number | null): unknown;
  /**
   * Gets no text, only the account: what was typed stays in the textarea `cfoBvaCommentInput`.
   * With `remove` the comment is to be deleted.
   */
  saveComment(accountId: number, remove?: boolean): unknown;
}

/**
 * Reads the threshold from the shared state at each call, so a changed threshold marks other rows
 * at the next drawing.
 */
const isFlagged = (row: VarianceRow) => isOverThreshold(row, cfoBva.threshold);

/**
 * An empty budget ends here with a hint. A budget whose rows are all filtered out still gets its
 * table, with one line saying that nothing reaches the threshold.
 */
export function varianceTable(data: BudgetAgainstActual, actions: VarianceActions): TemplateResult {
  if (data.variance.length === 0)
    return html`<p class="text-muted">This budget has no lines in the selected period. Add amounts to the budget in the Budget Manager, or choose a different period.</p>`;
  const { threshold, onlyFlagged } = cfoBva;
  const limits = html`${threshold.pct}% <strong>and</strong> ${formatCurrency(threshold.amount)}`;
  // A row with a comment stays even below the threshold, so that its comment can still be read and
  // edited. At 10% and 500, a variance of 600 that is 5% of its budget is hidden unless somebody
  // has explained it.
  const visible = data.variance.filter((row) => !onlyFlagged || isFlagged(row) || commentOf(data, row.account_id));
  // The last group takes what the first two leave, so no visible row is lost. Groups without rows
  // drop out with their heading and total. Because the groups are made from the visible rows,
  // their totals leave out what the filter hides.
  const groups = varianceGroups
    .map(({ title, has }) => ({ title, rows: visible.filter(has) }))
    .filter(({ rows }) => rows.length > 0);
  return html`<table class="report-table bva-table">
      <thead><tr><th>Account</th><th class="amount">Budget</th><th class="amount">Actual</th><th class="amount">Variance</th>
        <th class="amount roomy">%</th><th class="spare">Status</th><th>Note</th></tr></thead>
      <tbody>${groups.map(({ title, rows }) => groupTemplate(title, rows, data, actions))}${
        visible.length > 0
          ? nothing
          : html`<tr><td colspan="7" class="text-muted">No variance reaches ${threshold.pct}% and ${formatCurrency(threshold.amount)} in this period.</td></tr>`
      }</tbody></table>
    <p class="text-muted">Variances of at least ${limits} are marked on the left edge and can carry a comment. Comments are saved for this exact period and will carry into board packs.</p>`;
}

function groupTemplate(
  title: string,
  rows: readonly VarianceRow[],
  data: BudgetAgainstActual,
  actions: VarianceActions,
): TemplateResult {
  // Adds whole cents, since fractions drift: 0.1 + 0.2 is not exactly 0.3, but 10 + 20 is 30. The
  // sum stays in cents, which is what `formatMoney` is given in the rows as well.
  const sum = (column: 'budgeted' | 'actual' | 'variance') =>
    rows.reduce((cents, row) => cents + toCents(row[column])!, 0);
  // Kept because the cell needs it twice, for the sign and for the amount. A total of zero gets a
  // plus, as it does in `signed`.
  const variance = sum('variance');
  return html`<tr class="report-section"><th colspan="7">${title}</th></tr>
    ${rows.map((row) => rowTemplate(row, data, actions))}
    <tr class="report-total"><td>Total ${title.toLowerCase()}</td><td class="amount">${formatMoney(sum('budgeted'), '')}</td>
      <td class="amount">${formatMoney(sum('actual'), '')}</td>
      <td class="amount">${variance >= 0 ? '+' : ''}${formatMoney(variance, '')}</td><td class="roomy"></td><td class="spare"></td><td></td></tr>`;
}

/**
 * Yields one table row, or two while this account's comment is being written: the editor follows
 * directly below. The state holds a single account, so at most one account is in editing.
 */
function rowTemplate(row: VarianceRow, data: BudgetAgainstActual, actions: VarianceActions): TemplateResult {
  const { account_id: id, account_number: number, account_name: name, budgeted, actual, variance, variance_pct } = row;
  // `toFixed` writes a hyphen, which is replaced by a true minus sign: -12.34 becomes −12.3%. Null
  // leaves the cell empty instead of claiming 0%.
  const pct = variance_pct === null ? '' : `${variance_pct.toFixed(1).replace('-', '−')}%`;
  return html`<tr class=${isFlagged(row) ? 'is-flagged' : ''} data-account=${id}>
      <td>${number ? html`<small class="text-muted">${number}</small> ` : nothing}${name}</td>
      ${amountCell(budgeted)}
      <td class="amount"><button type="button" class="drill" title="Show the entries" @click=${() => actions.openEntries(row)}>${formatMoney(toCents(actual)!, '')}</button></td>
      <td class="amount ${toneOf(row)}" title=${signed(variance)}>${formatMoney(toCents(variance)!, '')}</td>
      <td class="amount roomy">${pct}</td><td class="spare">${row.status}</td><td>${noteTemplate(row, data, actions)}</td></tr>
    ${cfoBva.editing === id ? editorRow(row, data, actions) : nothing}`;
}

/**
 * An existing comment comes first, whether or not the row still reaches the threshold, and
 * clicking it opens the editor. Without one, only a marked row offers to be explained, and any
 * other row has an empty cell.
 */
function noteTemplate(row: VarianceRow, data: BudgetAgainstActual, { editComment }: VarianceActions): Content {
  const comment = commentOf(data, row.account_id);
  const { account_id: id, account_name: name } = row;
  if (comment) {
    const by = comment.author_name ? `, ${comment.author_name}` : '';
    return html`<button type="button" class="btn-link bva-comment" title="${comment.comment}${by}" aria-label="Comment on ${name}: ${comment.comment}"
      @click=${() => editComment(id)}>${comment.comment}</button>`;
  }
  return isFlagged(row)
    ? html`<span class="writes">${rowButton('chat', 'Explain', () => editComment(id), `Explain ${name}`)}</span>`
    : null;
}

/**
 * The editor starts with the saved comment, or empty for a new one, and offers Delete only where
 * there is something to delete.
 */
function editorRow(row: VarianceRow, data: BudgetAgainstActual, actions: VarianceActions): TemplateResult {
  const { account_id: id, account_name: name } = row;
  const comment = commentOf(data, id);
  // Escape closes without saving, and Enter saves only together with Ctrl or Cmd. Enter alone is
  // left to the textarea, where it begins a new line.
  const press = (event: KeyboardEvent) => {
    if (event.key === 'Escape') actions.editComment(null);
    else if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) return actions.saveComment(id);
  };
  // The seven columns match the table's head. The fixed id of the textarea stays unique only as
  // long as one account is edited at a time. The text is set as a property, because a textarea has
  // no `value` attribute.
  return html`<tr class="bva-editor"><td colspan="7">
    <textarea class="form-textarea" id="cfoBvaCommentInput" rows="2" maxlength="2000" aria-label="Why is ${name} off its budget?"
      placeholder="Why is it off?" .value=${comment?.comment ?? ''} @keydown=${press}></textarea>
    <div class="toolbar">${
      comment
        ? html`<button type="button" class="btn btn-quiet writes" @click=${() => actions.saveComment(id, true)}>Delete</button>`
        : nothing
    }<span class="spacer"></span>
      <button type="button" class="btn btn-quiet" @click=${() => actions.editComment(null)}>Cancel</button>
      <button type="button" class="btn btn-primary writes" @click=${() => actions.saveComment(id)}>Save</button></div></td></tr>`;
}
