// How the page's grids look: lines, shading, row height and text size. The settings are written once to the document's
// root, where the style sheet of every grid reads them.
import { draw, drawInto, html, type TemplateResult } from '../draw.ts';
import { icon } from '../icons.ts';
import { placeOf, windowSize } from '../placement.ts';
import { storage } from '../storage.ts';
import { onViewShown } from '../view.ts';

interface Appearance {
  /**
   * A key of `presets`, or 'custom', which has no entry there and only brings up the single
   * controls.
   */
  preset: string;
  /** Strength of the grid lines and of the shading of every other row, from 0 to 10. */
  grid: number;
  band: number;
  /** Lines between the columns too. */
  columns: boolean;
  /**
   * A key of `densities`; a key that isn't found there is drawn as 'standard'.
   */
  density: string;
  /** Text size in pixels. */
  font: number;
  header: 'normal' | 'dark';
  typePlain: boolean;
  /**
   * Only an explicit false hides the icons; a missing value counts as on.
   */
  typeIcons?: boolean;
}

const storageKey = 'registerAppearance';
const hint = 'Adjust gridlines, shading, row height and text size';

/**
 * The base under both the stored settings and the presets, so a field that either of them lacks
 * gets its value from here.
 */
const usual: Appearance = {
  preset: 'standard',
  grid: 4,
  band: 0,
  columns: false,
  density: 'standard',
  font: 13,
  header: 'normal',
  typePlain: false,
  typeIcons: true,
};

/**
 * Each look names only what differs from `usual`.
 */
const presets: Record<string, { label: string; look: Partial<Appearance> }> = {
  standard: { label: 'Standard', look: {} },
  spreadsheet: { label: 'Spreadsheet', look: { grid: 7, columns: true, density: 'compact' } },
  ledger: { label: 'Ledger', look: { grid: 3, band: 5 } },
  large: { label: 'Large', look: { density: 'comfortable', font: 16 } },
};

const densities: Record<string, { label: string; rowH: number; padY: number }> = {
  compact: { label: 'Compact', rowH: 24, padY: 1 },
  standard: { label: 'Standard', rowH: 32, padY: 4 },
  comfortable: { label: 'Comfortable', rowH: 40, padY: 8 },
};

/**
 * Strengths from 0 to 10 become opacities: lines reach 0.25 at most and shading 0.12, so a band of
 * 5 gives 0.060.
 */
const gridAlpha = (strength: number) => strength * 0.025;
const bandAlpha = (strength: number) => strength * 0.012;

/**
 * Read from storage at the first use and kept from then on; `changeSettings` replaces it and the
 * stored copy together.
 */
let settings: Appearance | undefined;
/**
 * The button whose panel is open, null while there is none. `drawPanel` does nothing without it.
 */
let openedBy: HTMLElement | null = null;

/** Applies the stored look and offers its settings wherever a grid comes on screen; called once, at the page's start. */
export function startRegisterAppearance(): void {
  applyAppearance();
  onViewShown(() => {
    // The view draws its grids right after it is shown.
    requestAnimationFrame(addButtons);
  });
}

/**
 * Can be called again at any time: every class and property is set outright, and `addButtons`
 * passes over places that have their button.
 */
export function applyAppearance(): void {
  const look = currentSettings();
  const root = document.documentElement;
  const density = densities[look.density] ?? densities.standard!;
  const lines = gridAlpha(look.grid).toFixed(3);
  root.classList.toggle('reg-header-dark', look.header === 'dark');
  root.classList.toggle('reg-type-plain', look.typePlain === true);
  root.classList.toggle('reg-no-type-icons', look.typeIcons === false);
  root.style.setProperty('--reg-grid-a', lines);
  // Column lines share the strength of the row lines. Switched off they get zero, so a value set
  // earlier doesn't linger.
  root.style.setProperty('--reg-col-a', look.columns ? lines : '0.000');
  root.style.setProperty('--reg-band-a', bandAlpha(look.band).toFixed(3));
  root.style.setProperty('--reg-row-h', `${density.rowH}px`);
  root.style.setProperty('--reg-pad-y', `${density.padY}px`);
  root.style.setProperty('--reg-font', `${look.font}px`);
  addButtons();
}

function currentSettings(): Appearance {
  settings ??= { ...usual, ...storage.get(storageKey, {}) };
  return settings!;
}

/**
 * The look is applied before the panel is drawn, because a new row height or text size can move
 * the button by which the panel is placed.
 */
function changeSettings(change: Partial<Appearance>): void {
  settings = { ...currentSettings(), ...change };
  storage.set(storageKey, settings);
  applyAppearance();
  drawPanel();
}

/** The account register has its button beside its other controls, list tables have a small one in their header. */
function addButtons(): void {
  const controls = document.querySelector('#registerContent .excel-register-controls');
  if (controls && !controls.querySelector('.reg-appearance-btn')) addButton(controls, 'row-button reg-appearance-btn');
  for (const header of document.querySelectorAll('table.excel-register-table:not(#registerTable) > thead')) {
    // The first match in the header is the last cell of its first row that has cells.
    const cell = header.querySelector('tr > :last-child');
    if (cell && !cell.querySelector('.reg-appearance-mini'))
      addButton(cell, 'row-button reg-appearance-mini reg-appearance-mini-th');
  }
}

function addButton(container: Element, classes: string): void {
  const button = drawInto(
    container,
    html`<button type="button" class=${classes} title=${hint} aria-label=${hint} aria-haspopup="dialog"
      aria-expanded="false">${icon('columns')}</button>`,
  );
  button.addEventListener('click', (event) => {
    // Otherwise the same click would go on to the document, where `openPanel` has just registered
    // `closeOutside`, and the panel would close at once.
    event.stopPropagation();
    if (openedBy === button) closePanel();
    else openPanel(button);
  });
}

function openPanel(button: HTMLElement): void {
  closePanel();
  openedBy = button;
  button.setAttribute('aria-expanded', 'true');
  const panel = drawInto(
    document.body,
    html`<div id="regAppearancePanel" class="reg-appearance-panel" role="dialog" aria-label="Appearance"></div>`,
  );
  // Needs the panel in the document and `openedBy` set, so it comes after both.
  drawPanel();
  // Escape is heard on the panel only, so the focus has to be inside it.
  panel.querySelector<HTMLElement>('button')?.focus();
  document.addEventListener('click', closeOutside);
  panel.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape') return;
    event.preventDefault();
    closePanel();
  });
}

/**
 * Does no harm when nothing is open; `openPanel` relies on that to clear away the panel of another
 * button first.
 */
function closePanel(): void {
  document.removeEventListener('click', closeOutside);
  document.getElementById('regAppearancePanel')?.remove();
  openedBy?.setAttribute('aria-expanded', 'false');
  // Removing the panel drops a focus that was inside it to the body, and only then does the button
  // get it back. A focus that has moved elsewhere stays there, and a button that a redrawn grid
  // has discarded is skipped.
  if (openedBy?.isConnected && document.activeElement === document.body) openedBy.focus();
  openedBy = null;
}

function closeOutside(event: MouseEvent): void {
  // A press that redrew the panel has removed its own button from it.
  const target = event.target as Element;
  if (target.isConnected && !target.closest('#regAppearancePanel')) closePanel();
}

function drawPanel(): void {
  const panel = document.getElementById('regAppearancePanel');
  if (!panel || !openedBy) return;
  // Remembers the focused control by its name, such as 'density-compact', since drawing may
  // replace the element. With nothing to remember, the search at the end finds no control and the
  // focus stays as it is.
  const focused = (document.activeElement as HTMLElement | null)?.dataset.control;
  const look = currentSettings();
  draw(panel, [
    segments('preset', [...Object.entries(presets).map(([key, { label }]) => [key, label]), ['custom', 'Custom']]),
    look.preset === 'custom' ? customControls(look) : null,
  ]);
  // Placed after drawing, because the custom controls change the panel's height.
  placePanel(panel, openedBy);
  panel.querySelector<HTMLElement>(`[data-control="${focused}"]`)?.focus();
}

/**
 * Each control changes its own setting alone, so the preset stays 'custom' and these controls stay
 * in view.
 */
function customControls(look: Appearance): TemplateResult {
  return html`<div id="reg-ap-custom" class="stack">
    ${slider('grid', 'Gridlines', look.grid)} ${slider('band', 'Row shading', look.band)}
    ${checkbox('columns', 'Lines between columns', look.columns)}
    <span class="field-label">Row height</span>
    ${segments(
      'density',
      Object.entries(densities).map(([key, { label }]) => [key, label]),
    )}
    <span class="field-label">Text size</span>
    ${segments(
      'font',
      [12, 13, 14, 16].map((size) => [String(size), String(size)]),
    )}
    <span class="field-label">Header</span>
    ${segments('header', [
      ['normal', 'Light'],
      ['dark', 'Dark'],
    ])}
    ${checkbox('typePlain', 'Transaction types as plain text', look.typePlain)}
    ${checkbox('typeIcons', 'Icons beside transaction types', look.typeIcons !== false)}
  </div>`;
}

function segments(key: 'preset' | 'density' | 'font' | 'header', choices: readonly (readonly string[])[]) {
  // Compared as text, since the buttons carry text: a font of 13 matches '13'.
  const chosen = String(currentSettings()[key]);
  return html`<div class="segments" data-seg=${key}>
    ${choices.map(
      ([value = '', label]) => html`<button type="button" class=${value === chosen ? 'active' : ''} data-val=${value}
        data-control=${`${key}-${value}`} aria-pressed=${value === chosen} @click=${() => choose(key, value)}
        >${label}</button>`,
    )}
  </div>`;
}

/**
 * A preset starts again from `usual`, so nothing of the former look remains: Ledger after Large
 * has font 13, not 16. 'custom' changes only the preset's name and thus begins with the look at
 * hand. The font is turned back into a number.
 */
function choose(key: 'preset' | 'density' | 'font' | 'header', value: string): void {
  if (key !== 'preset') changeSettings({ [key]: key === 'font' ? Number(value) : value });
  else if (value === 'custom') changeSettings({ preset: value });
  else changeSettings({ ...usual, ...presets[value]?.look, preset: value });
}

/**
 * Listens to `change`, which a range fires when the handle is let go, so a drag is stored and
 * redrawn once.
 */
function slider(key: 'grid' | 'band', label: string, value: number): TemplateResult {
  return html`<label class="field"><span>${label}</span>
    <input type="range" min="0" max="10" data-key=${key} data-control=${key} .value=${String(value)}
      @change=${(event: Event) => changeSettings({ [key]: Number((event.target as HTMLInputElement).value) })}>
  </label>`;
}

function checkbox(key: 'columns' | 'typePlain' | 'typeIcons', label: string, isTicked: boolean): TemplateResult {
  return html`<label class="checkbox"><input type="checkbox" data-key=${key} data-control=${key} ?checked=${isTicked}
    @change=${(event: Event) => changeSettings({ [key]: (event.target as HTMLInputElement).checked })}> ${label}</label>`;
}

/** Below the button, or above it where the window ends; its right edge in line with the button's. */
function placePanel(panel: HTMLElement, button: HTMLElement): void {
  const { width, height } = placeOf(panel);
  const box = placeOf(button);
  const page = windowSize();
  // Leaves 6 pixels to the button and 8 to the window's edge. With the button from 676 to 700, a
  // panel 250 high and a window of 900, 956 exceeds 892, so the panel goes above, at 420.
  const fitsBelow = box.bottom + 6 + height <= page.height - 8;
  panel.style.top = `${fitsBelow ? box.bottom + 6 : Math.max(8, box.top - 6 - height)}px`;
  // The left margin is applied last and wins in a narrow window: a right edge at 300 and a width
  // of 320 give -20, which becomes 8.
  panel.style.left = `${Math.max(8, Math.min(box.right - width, page.width - 8 - width))}px`;
}
