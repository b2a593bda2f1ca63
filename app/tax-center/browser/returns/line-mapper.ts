// Accounts on the left, the lines of the return on the right, and between them a curve for each connection.
import { html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { placeOf } from '../../../frame/browser/placement.ts';
import { mayWrite } from '../../../frame/browser/state.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { growsWithDebits, suitsLine, type TaxLine } from '../../common/returns/tax-lines.ts';
import type { TaxCategory } from '../../common/returns/tax-year.ts';
import { lineOf, mapping, repaintMapping, saveConnection } from './line-accounts.ts';
import { shownForm } from './tax-year.ts';

/**
 * Draws accounts and return lines as two columns of tiles and lets them be connected by click,
 * keyboard or drag. All three ways end in `connectTo`, which checks the account's type and hands
 * over to `saveConnection`. The account waiting for a line is `mapping.selectedId`, shared by both
 * columns, and a repaint shows each change of it. The template holds only an empty layer for the
 * curves: `drawConnectors` measures the tiles in the document, so it has to run after they are
 * drawn, and `watchConnectors` repeats it on scrolling and resizing.
 */
export function lineMapper(accounts: readonly TaxCategory[]): TemplateResult {
  // Grouped from all accounts, not from the filtered ones passed in, so a line's amount doesn't
  // change with the search. The keys are the line objects themselves: the lookup below works only
  // while `lineOf` returns the same objects that the sections hold.
  const byLine = Map.groupBy(mapping.accounts, lineOf);
  return html`<div class="map-grid" @pointerover=${highlight} @pointerleave=${highlight}>
    <div class="map-column" role="list" aria-label="Accounts">${accounts.map(accountTile)}</div>
    <div class="map-column map-lines" role="list" aria-label="Lines of the return">${shownForm().sections.map(
      ({ title, lines }) => html`<h3>${title}</h3>${lines.map((line) => lineTile(line, byLine.get(line) ?? []))}`,
    )}</div>
    <svg class="map-connectors" aria-hidden="true"></svg>
  </div>`;
}

function accountTile(account: TaxCategory): TemplateResult {
  const { id, account_number: number, account_name: name, total_amount: amount } = account;
  const line = lineOf(account);
  const isSelected = mapping.selectedId === id;
  const select = () => {
    if (!mayWrite()) return;
    // A second press on the selected tile takes the selection back.
    mapping.selectedId = isSelected ? null : id;
    repaintMapping();
  };
  // From the keyboard the lines would be a hundred steps away.
  const selectByKey = () => {
    select();
    // The focus moves only if the press has selected the account, not when it took the selection
    // back or writing isn't allowed.
    if (mapping.selectedId === id) focusTile('line', likelyLine(account));
  };
  return html`<div class="map-item" role="listitem">
    <div class="map-tile" role="button" tabindex="0" data-account=${id} draggable=${mayWrite()} aria-pressed=${isSelected}
      @click=${select} @keydown=${onPress(selectByKey)} @dragstart=${(event: DragEvent) => startDrag(event, id)}>
      <span class="account-number roomy">${number}</span><span class="map-name">${name}<small>${line?.label ?? 'Not connected'}</small></span>
      <span class="amount roomy ${amount ? '' : 'zero'}">${amount ? formatMoney(toCents(amount)!, '') : '–'}</span>
    </div>
    ${line ? html`<button type="button" class="row-button writes" title="Disconnect" aria-label="Disconnect ${name}" @click=${() => saveConnection(id, '')}>${icon('close')}</button>` : nothing}
  </div>`;
}

/**
 * A key that no tile carries leaves the focus where it is.
 */
const focusTile = (kind: 'account' | 'line', key: string | number | undefined) =>
  document.querySelector<HTMLElement>(`.map-tile[data-${kind}="${key}"]`)?.focus();

/** Its own line, the suggested one, or the first that it may have. */
function likelyLine(account: TaxCategory): string | undefined {
  const suggestion = mapping.suggestions.find((each) => each.account_id === account.id);
  const first = shownForm().lines.find((line) => suitsLine(account.account_type, line));
  return lineOf(account)?.key ?? suggestion?.tax_line ?? first?.key;
}

function lineTile(line: TaxLine, connected: readonly TaxCategory[]): TemplateResult {
  // Summed as debits, then turned to the side on which the line grows. An Income account of 500
  // gives -50000 cents, and on a line that doesn't grow with debits the factor -1 makes it 50000
  // again.
  const cents = connected.reduce((sum, account) => sum + debitsOf(account), 0) * (growsWithDebits(line) ? 1 : -1);
  const selected = mapping.accounts.find((account) => account.id === mapping.selectedId);
  // With nothing selected, no line is marked. The mark doesn't block the click: `connectTo` then
  // explains why the account has no place there.
  const isOutOfPlace = selected !== undefined && !suitsLine(selected.account_type, line);
  const connect = () => {
    if (mapping.selectedId !== null) connectTo(line, mapping.selectedId);
  };
  const connectByKey = () => {
    // Remembered first, because `connectTo` clears the selection when it accepts the line. A
    // cleared selection sends the focus back to the account; after a refusal both selection and
    // focus stay, so another line can be tried.
    const accountId = mapping.selectedId;
    connect();
    if (accountId !== null && mapping.selectedId === null) focusTile('account', accountId);
  };
  return html`<div class="map-item" role="listitem">
    <div class="map-tile" role="button" tabindex="0" data-line=${line.key} aria-disabled=${isOutOfPlace}
      @click=${connect} @keydown=${onPress(connectByKey)} @dragover=${onDragOver} @dragleave=${endDragOver}
      @drop=${(event: DragEvent) => drop(event, line)}>
      <span class="account-number">${line.line}</span><span class="map-name">${line.caption}</span>
      <span class="amount roomy ${cents === 0 ? 'zero' : ''}">${cents !== 0 ? formatMoney(cents, '') : connected.length > 0 ? '–' : ''}</span>
    </div></div>`;
}

/** Income is listed with its credits above 0, everything else with its debits. */
const debitsOf = ({ account_type: type, total_amount: amount }: TaxCategory): number =>
  toCents(amount)! * (type === 'Income' || type === 'Other Income' ? -1 : 1);

function connectTo(line: TaxLine, accountId: number): void {
  const account = mapping.accounts.find((each) => each.id === accountId);
  if (!account) return;
  if (!suitsLine(account.account_type, line)) {
    showNotice(
      `${account.account_name} is an account of type ${account.account_type} and has no place on this line.`,
      'info',
    );
    return;
  }
  // Cleared before saving, since `saveConnection` repaints before its first wait and would
  // otherwise draw the account as still selected. It reports a failed request itself, so nothing
  // is awaited here.
  mapping.selectedId = null;
  void saveConnection(accountId, line.key);
}

/**
 * Gives the tiles the keys of a real button. Without `preventDefault`, the space bar would also
 * scroll the page.
 */
const onPress = (press: () => void) => (event: KeyboardEvent) => {
  if (event.key !== 'Enter' && event.key !== ' ') return;
  event.preventDefault();
  press();
};

function startDrag({ dataTransfer }: DragEvent, accountId: number): void {
  dataTransfer!.setData('text/plain', String(accountId));
  dataTransfer!.effectAllowed = 'move';
}

function onDragOver(event: DragEvent): void {
  // The browser allows a drop only where `dragover` has been cancelled.
  event.preventDefault();
  (event.currentTarget as Element).classList.add('drop-target');
}

function endDragOver({ currentTarget }: Event): void {
  (currentTarget as Element).classList.remove('drop-target');
}

function drop(event: DragEvent, line: TaxLine): void {
  event.preventDefault();
  // A drop isn't followed by a `dragleave`, so the mark has to be removed here.
  endDragOver(event);
  const accountId = Number.parseInt(event.dataTransfer!.getData('text/plain'), 10);
  // Text dragged in from elsewhere usually parses to NaN and is ignored. A number that is no
  // account's id ends in `connectTo`.
  if (accountId) connectTo(line, accountId);
}

/** The columns scroll by themselves, so the curves follow them. */
export function watchConnectors(map: HTMLElement): void {
  const draw = () => requestAnimationFrame(() => drawConnectors(map));
  // Scroll events of inner elements don't bubble, so the map hears its columns only in the capture
  // phase.
  map.addEventListener('scroll', draw, { capture: true, passive: true });
  // Removing the map from the document changes its size to nothing, which calls the observer once
  // more, and it then ends itself. The observer also reports when it starts, which brings the
  // first drawing of a visible map.
  const sizes = new ResizeObserver(() => (map.isConnected ? draw() : sizes.disconnect()));
  sizes.observe(map);
}

/** Between tiles that are both in sight. On phones the layer is hidden, and stays empty. */
export function drawConnectors(map: HTMLElement): void {
  const layer = map.querySelector<SVGSVGElement>('.map-connectors');
  if (!layer) return;
  layer.replaceChildren();
  if (getComputedStyle(layer).display === 'none') return;
  const grid = placeOf(layer.parentElement!);
  // The drawing area is as large as the grid, so one unit is one pixel and places on the page only
  // need the grid's corner subtracted.
  layer.setAttribute('viewBox', `0 0 ${grid.width} ${grid.height}`);
  const tiles = new Map(
    [...map.querySelectorAll<HTMLElement>('.map-tile')].flatMap((tile) => {
      const place = placeOf(tile);
      const column = placeOf(tile.closest('.map-column')!);
      const middle = place.top + place.height / 2;
      // The middle of a tile decides. In a column from 100 to 500, a tile of height 30 counts with
      // its top at 480 (middle 495), but not at 490 (middle 505).
      const isInSight = middle > column.top && middle < column.bottom;
      return isInSight ? [[tile.dataset.account ?? tile.dataset.line!, place] as const] : [];
    }),
  );
  const connect = (accountId: number, key: string, className: string) => {
    const [from, to] = [tiles.get(String(accountId)), tiles.get(key)];
    // Accounts hidden by the filter have no tile and so get no curve.
    if (!from || !to) return;
    const [x1, y1] = [from.right - grid.left, from.top + from.height / 2 - grid.top];
    const [x2, y2] = [to.left - grid.left, to.top + to.height / 2 - grid.top];
    // The control points lie half the gap away, but at least 30. From 300 to 400 both are at 350;
    // with a gap of 40 the half would be 20, and 30 is used.
    const dx = Math.max(30, (x2 - x1) / 2);
    const path = document.createElementNS('http://www.w3.org/2000/svg', 'path');
    path.setAttribute('d', `M ${x1} ${y1} C ${x1 + dx} ${y1}, ${x2 - dx} ${y2}, ${x2} ${y2}`);
    path.setAttribute('class', className);
    // `highlight` finds the curves by these two values.
    Object.assign(path.dataset, { account: accountId, line: key });
    layer.append(path);
  };
  for (const account of mapping.accounts) {
    const line = lineOf(account);
    if (line) connect(account.id, line.key, 'connection');
  }
  for (const { account_id: id, tax_line: key } of mapping.suggestions) connect(id, key, 'suggestion');
}

/** The curves of the account or line under the mouse stand out. */
function highlight({ currentTarget, target, type }: PointerEvent): void {
  // One listener on the grid serves all tiles, because `pointerover` bubbles. Between the tiles
  // `closest` finds nothing, which clears the marks just as leaving the grid does.
  const tile = type === 'pointerleave' ? null : (target as Element).closest<HTMLElement>('.map-tile');
  for (const path of (currentTarget as Element).querySelectorAll<SVGPathElement>('.map-connectors path')) {
    // A tile carries either an account or a line, while each path has both, so the missing one
    // never matches.
    const isMeant = tile && (tile.dataset.account === path.dataset.account || tile.dataset.line === path.dataset.line);
    path.classList.toggle('highlighted', Boolean(isMeant));
  }
}
