// Tables of lines that are filled like a spreadsheet: every picker of a line is a combo box, and one blank line waits
// at the end as soon as the user begins to fill in the last one.
import { type ComboOptions, ComboSelect } from './combo-select.ts';

export interface LineGrid {
  /** Id of the element whose children are the lines. */
  id: string;
  /** What a line matches. */
  row: string;
  /** Selects of a line, and how their combo boxes behave. */
  combos?: readonly (readonly [selector: string, options?: ComboOptions])[];
  /** Buttons of a line that Tab passes by. */
  noTab?: string;
  /** Appends one line. Without it no blank line waits. */
  add?(): void;
  /** Fields that a filled line requires; on the waiting blank line they don't stop the save. */
  required?: string;
}

const wired = new WeakSet<Element>();
const enhanced = new WeakSet<Element>();

/** Looks after a grid's lines from now on, those added later too. A form calls it once its markup stands. */
export function wireLineGrid(grid: LineGrid): void {
  const container = document.getElementById(grid.id);
  if (!container || wired.has(container)) return;
  wired.add(container);
  for (const row of container.children) enhanceRow(grid, row);
  new MutationObserver((changes) => {
    for (const node of changes.flatMap((change) => [...change.addedNodes])) {
      if (node instanceof Element) enhanceRow(grid, node);
    }
  }).observe(container, { childList: true });
  if (!grid.add) return;
  container.addEventListener('input', (event) => keepBlankLine(grid, container, event));
  container.addEventListener('change', (event) => keepBlankLine(grid, container, event));
}

/** Gives one line its combo boxes. The grid does it by itself, but only after the code that added the line. */
export function enhanceRow(grid: LineGrid, row: Element): void {
  if (!row.matches(grid.row) || enhanced.has(row)) return;
  enhanced.add(row);
  for (const [selector, options] of grid.combos ?? []) {
    for (const select of row.querySelectorAll<HTMLSelectElement>(selector))
      ComboSelect.attach(select, { ...options, className: `lg-combo ${options?.className ?? ''}`.trim() });
  }
  if (!grid.noTab) return;
  for (const button of row.querySelectorAll<HTMLElement>(grid.noTab)) button.tabIndex = -1;
}

/** True for the line that waits to be filled; it is no part of what is saved. */
export function isBlankLine(row: HTMLElement): boolean {
  return row.dataset.lgBlank === '1';
}

function keepBlankLine(grid: LineGrid, container: HTMLElement, event: Event): void {
  const row = lastRow(grid, container);
  if (!row?.contains(event.target as Node) || !isUsersEdit(event, row)) return;
  if (isBlankLine(row)) {
    delete row.dataset.lgBlank;
    setRequired(grid, row, true);
  }
  grid.add?.();
  const added = lastRow(grid, container);
  if (!added || added === row) return;
  added.dataset.lgBlank = '1';
  setRequired(grid, added, false);
}

/** Forms also fill lines by code, which must not add any. A pick from a combo box is announced by code too. */
function isUsersEdit(event: Event, row: HTMLElement): boolean {
  return event.type === 'input' ? event.isTrusted : row.contains(document.activeElement);
}

function lastRow(grid: LineGrid, container: HTMLElement): HTMLElement | undefined {
  return [...container.children].findLast((child): child is HTMLElement => child.matches(grid.row));
}

function setRequired(grid: LineGrid, row: HTMLElement, isRequired: boolean): void {
  if (!grid.required) return;
  for (const field of row.querySelectorAll<HTMLInputElement | HTMLSelectElement>(grid.required))
    field.required = isRequired;
}
