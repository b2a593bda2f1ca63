// Sets the target of one key figure, beside its tile, and leads to the statement that the figure comes from.
import { viewAddress } from '../../../frame/browser/address.ts';
import { drawInto, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { checkAmounts } from '../../../frame/browser/inputs/amount-field.ts';
import { figureOf, figureText } from '../../../frame/browser/inputs/figure-field.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { placeBelow } from '../../../frame/browser/placement.ts';
import { request } from '../../../frame/browser/request.ts';
import { mayWrite } from '../../../frame/browser/state.ts';
import { showContent } from '../../../frame/browser/view.ts';
import { addDays } from '../../../frame/common/dates.ts';
import type { JudgedOverview, JudgedTile, KpiUnit } from '../../common/kpis/kpis.ts';

/**
 * Completes the field's label, as in 'Target in days', and serves as its placeholder.
 */
const units: Record<KpiUnit, string> = {
  currency: 'in dollars',
  ratio: 'times',
  days: 'in days',
  months: 'in months',
  percent: 'in percent',
};

/** A click elsewhere and Escape close it. `onSaved` shows the tile's new status. */
export function openTargetEditor(
  opener: HTMLElement,
  tile: JudgedTile,
  overview: JudgedOverview,
  onSaved: () => unknown,
): void {
  const { key, label, unit, target, direction } = tile;
  // A null value removes the target. The direction is read before the first await, while the form
  // is sure to be there. If the request fails, the steps after it do not run: the editor is not
  // closed and no success is reported.
  const save = async (value: string | null) => {
    const chosen = editor.querySelector('select')!.value;
    await saveTarget(key, value, chosen);
    editor.hidePopover();
    showNotice(value === null ? `${label} has no target any more` : `Target for ${label} saved`, 'success');
    await onSaved();
  };
  const submit = (event: Event) => {
    event.preventDefault();
    // If the check fails nothing is sent, and the editor stays open for a correction.
    if (checkAmounts(editor)) return save(figureOf(editor.querySelector('input')!));
  };
  // These fields are for users who may write; others get the statement links alone. Remove appears
  // when there is a target to take away.
  const fields = html`<div class="target-fields">
      <select class="form-select" aria-label="Direction"><option value="above" ?selected=${direction === 'above'}>At least</option>
        <option value="below" ?selected=${direction === 'below'}>At most</option></select>
      <input class="form-input amount figure-field" aria-label="Target ${units[unit]}" placeholder=${units[unit]}
        value=${figureText(target)}>
    </div>
    <div class="toolbar">
      ${target === null ? nothing : html`<button type="button" class="btn btn-quiet" @click=${() => save(null)}>Remove</button>`}
      <span class="spacer"></span><button type="submit" class="btn btn-primary">Save</button>
    </div>`;
  // Drawn into the tile's parent rather than the tile, so that clicks and keys in the form do not
  // bubble to the tile's own handlers and open another editor.
  const editor = drawInto<HTMLFormElement>(
    opener.parentElement!,
    html`<form class="target-editor" popover="auto" aria-label="Target for ${label}" @submit=${submit}>
      <strong>Target for ${label}</strong>
      ${mayWrite() ? fields : nothing}
      ${statementLinks(unit, overview)}
    </form>`,
  );
  // Runs whichever way the popover closes, after saving as well as by Escape, so closed forms do
  // not pile up beside the tiles.
  editor.addEventListener('toggle', (event) => {
    if ((event as ToggleEvent).newState === 'closed') editor.remove();
  });
  editor.showPopover();
  // Placing follows showing, since a hidden popover has no size to measure.
  placeBelow(editor, opener, 'left');
  // Without the right to write there is no input, and the focus falls on the first link.
  // statementLinks gives at least one link for each unit, so something is found.
  editor.querySelector<HTMLElement>('input, a')!.focus();
}

/** Null takes the target away. */
export async function saveTarget(kpiKey: string, targetValue: string | null, direction: string): Promise<void> {
  const target = { kpi_key: kpiKey, target_value: targetValue, direction };
  await request('PUT', '/api/cfo/kpi-targets', { targets: [target] });
}

/** Balances lead to the day's balance sheet, margins to the income statement of the year behind them, days to both. */
function statementLinks(unit: KpiUnit, { asOf, ttm }: JudgedOverview): TemplateResult {
  const sheet = { report: 'balance-sheet', asOfDate: asOf };
  // ttm.from is the day before the period, so the statement starts one day later, as in the text
  // above the tiles.
  const income = { report: 'income-statement', dateFrom: addDays(ttm.from, 1), dateTo: ttm.to };
  const link = (text: string, statement: Record<string, string>) => {
    // Fixed to accrual, the basis of the key figures, so that the statement can be compared with
    // the tile even where reports default to cash.
    const place = { ...statement, accountingMethod: 'accrual' };
    const open = (event: MouseEvent) => {
      // With Ctrl or Command held, the browser follows the href itself, usually into a new tab. A
      // plain click stays in the page and shows the same place through showContent.
      if (event.ctrlKey || event.metaKey) return;
      event.preventDefault();
      return showContent('reports', undefined, place);
    };
    return html`<a href=${viewAddress('reports', place)} @click=${open}>${text}</a>`;
  };
  return html`<p class="toolbar">${unit === 'percent' ? nothing : link('Balance sheet', sheet)}
    ${unit === 'percent' || unit === 'days' ? link('Income statement', income) : nothing}</p>`;
}
