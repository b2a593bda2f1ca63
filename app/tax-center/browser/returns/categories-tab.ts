// Which line of the return each account belongs to: as two columns with connections, or as a list.

import { draw, drawInPlace, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { readStored, writeStored } from '../../../frame/browser/storage.ts';
import { showContent } from '../../../frame/browser/view.ts';
import { accountLines } from './account-lines.ts';
import {
  type AccountFilter,
  applySuggestions,
  findSuggestions,
  mapping,
  onMappingChanged,
  readLineAccounts,
  startMapping,
  visibleAccounts,
} from './line-accounts.ts';
import { drawConnectors, lineMapper, watchConnectors } from './line-mapper.ts';

/**
 * Shows which line each account is connected to, as columns with connections or as a list, with a
 * search, a filter and suggestions. The search text, filter and suggestions live in the shared
 * mapping object; the handlers change it and then repaint. showCategories draws the toolbar once,
 * and paint renews only the rows and the suggestion bar, so the search field keeps its text and
 * focus. The chosen view is stored in the browser, and changing it draws the whole tab again.
 */
const storageKey = 'taxMapView';

/** On phones the columns have no room. */
const shownView = (): 'map' | 'list' => {
  // Only these two words count; with anything else stored, or nothing, the width decides: 800
  // pixels give the list, 801 the map.
  const stored = readStored(storageKey);
  if (stored === 'map' || stored === 'list') return stored;
  return matchMedia('(max-width: 800px)').matches ? 'list' : 'map';
};

export async function setTaxMapView(view: string): Promise<void> {
  // Stored before the tab is shown again, because showCategories reads the view from there.
  writeStored(storageKey, view);
  await showContent('tax-center', 'categories');
}

const filters: Record<AccountFilter, string> = {
  all: 'All accounts',
  unmapped: 'Not connected',
  activity: 'With amounts',
};

export async function showCategories(container: HTMLElement, isWanted: () => boolean): Promise<void> {
  const accounts = await readLineAccounts();
  // The user may have moved on while the accounts were loading. Going on would draw over the newer
  // content and start the shared mapping anew.
  if (!isWanted()) return;
  startMapping(accounts);
  const view = shownView();
  draw(
    container,
    html`<div class="toolbar filters" role="search">
        <div class="search-field">${icon('search')}<input type="search" class="form-input" aria-label="Find an account" placeholder="Find an account"
          @input=${onSearch}></div>
        <select class="form-select" id="taxMapFilter" aria-label="Accounts" @change=${onFilter}>${Object.entries(
          filters,
        ).map(([name, title]) => html`<option value=${name}>${title}</option>`)}</select>
        <button type="button" class="btn btn-quiet writes" @click=${suggest}>${icon('star')}Suggest lines</button>
        <span class="spacer"></span>
        <button type="button" class="btn btn-quiet" aria-pressed=${view === 'map'} @click=${() => setTaxMapView('map')}>${icon('link')}Connections</button>
        <button type="button" class="btn btn-quiet" aria-pressed=${view === 'list'} @click=${() => setTaxMapView('list')}>${icon('menu')}List</button>
      </div>
      <div id="taxSuggestions" aria-live="polite"></div>
      <div class="tax-map" id="taxMap"></div>`,
  );
  const map = document.getElementById('taxMap')!;
  // Changes made elsewhere, such as a saved line, reach the page through this. The map has to be
  // drawn once by hand as well, in the next line.
  onMappingChanged(() => paint(map, view));
  paint(map, view);
  if (view === 'map') watchConnectors(map);
}

function paint(map: HTMLElement, view: 'map' | 'list', hasSearched = false): void {
  // The callback can outlive the tab. A map that is no longer in the page is left alone, and the
  // lookup of the suggestion bar below would find nothing then.
  if (!map.isConnected) return;
  const accounts = visibleAccounts();
  drawInPlace(
    map,
    accounts.length === 0 ? noAccounts() : view === 'map' ? lineMapper(accounts) : accountLines(accounts),
  );
  // Comes after the rows are drawn, since the connections have to fit the rows that are there now.
  drawConnectors(map);
  const bar = document.getElementById('taxSuggestions')!;
  draw(bar, suggestionBar(mapping.suggestions.length, hasSearched));
}

/**
 * An empty list is good news only under "Not connected" and without a search; otherwise the search
 * or the filter may simply have left nothing.
 */
const noAccounts = () =>
  html`<div class="empty-state"><p>${
    mapping.filter === 'unmapped' && !mapping.search ? 'Every account is connected.' : 'No account matches.'
  }</p></div>`;

const repaint = (hasSearched = false) => paint(document.getElementById('taxMap')!, shownView(), hasSearched);

function onSearch({ target }: Event): void {
  // " Rent " is kept as "rent".
  mapping.search = (target as HTMLInputElement).value.trim().toLowerCase();
  repaint();
}

function onFilter({ target }: Event): void {
  mapping.filter = (target as HTMLSelectElement).value as AccountFilter;
  repaint();
}

async function suggest(): Promise<void> {
  if (!(await findSuggestions())) return;
  if (mapping.suggestions.length > 0) {
    // Under another filter, suggested accounts could be hidden. The select is set by hand because
    // a repaint does not draw the toolbar. A search text stays in force.
    mapping.filter = 'all';
    (document.getElementById('taxMapFilter') as HTMLSelectElement).value = 'all';
  }
  // True lets the bar say that nothing was found. The next repaint passes false, and that message
  // goes away again.
  repaint(true);
}

/**
 * Only empties the list in the page; no request is made.
 */
function dismiss(): void {
  mapping.suggestions = [];
  repaint();
}

function suggestionBar(count: number, hasSearched: boolean): TemplateResult | typeof nothing {
  if (count > 0)
    return html`<div class="message toolbar">
      <span><strong>${count}</strong> suggested ${count === 1 ? 'connection' : 'connections'}${shownView() === 'map' ? ' shown as dashed green lines,' : ''} for accounts not yet connected.</span>
      <span class="spacer"></span>
      <button type="button" class="btn btn-small" @click=${dismiss}>Dismiss</button>
      <button type="button" class="btn btn-small btn-primary" @click=${applySuggestions}>Connect all ${count}</button>
    </div>`;
  if (!hasSearched) return nothing;
  return html`<p class="message">No new suggestions: every account we can recognise by name is already connected.</p>`;
}
