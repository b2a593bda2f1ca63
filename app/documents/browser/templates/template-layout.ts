// The layout editor of a template: chips for the fields of a document, to be dragged between the places where they can
// print. With the keyboard, arrows move a chip, Delete takes it out, and Enter puts one in.
import { drawInPlace, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import {
  cellsOfRegion,
  type InvoiceTemplate,
  type LayoutConfig,
  type Region,
  type StandardCellKey,
  standardCells,
  TPL_CELL_LABELS,
  TPL_REGIONS,
} from '../../common/paper/templates.ts';
import { templateFieldList } from './templates.ts';

type FieldConfig = InvoiceTemplate['field_config'];

/** Holds the cells that can be placed. One that is taken from here stays here until it is drawn again. */
const palette = '__palette__';
const regions = Object.keys(TPL_REGIONS) as Region[];

/**
 * The arrangement being edited. Null means that none has been started for this template; switched
 * off, it stays here with enabled set to false.
 */
let _tplCurrentLayout: { enabled: boolean; regions: Partial<Record<string, string[]>> } | null = null;
let _tplDragData: { fromRegion: string; fromIndex: number | null; key: string } | null = null;

/** Shows a template's own arrangement, or nothing while it has none. */
export function showLayout(layout: LayoutConfig | null, config: FieldConfig): void {
  // Works on a copy, so that moving chips doesn't alter the template object that was handed in. A
  // stored arrangement that is off counts as none.
  _tplCurrentLayout = layout?.enabled ? { enabled: true, regions: structuredClone(layout.regions ?? {}) } : null;
  editLayout(_tplCurrentLayout !== null, config);
}

/** Turned on for the first time, it starts with what the template prints now. Turned off, the arrangement is remembered. */
export function editLayout(isOn: boolean, config: FieldConfig): void {
  // Only a missing arrangement is built from the ticks; one that was turned off before comes back
  // as it was, whatever has been ticked since.
  if (isOn) _tplCurrentLayout ??= { enabled: true, regions: usualRegions(config) };
  if (_tplCurrentLayout) _tplCurrentLayout.enabled = isOn;
  document.getElementById('tplLayoutEditorArea')!.classList.toggle('hidden', !isOn);
  if (isOn) renderTplLayoutEditor();
}

export function readLayout(): LayoutConfig {
  // While it is off, the regions aren't handed out, so they are remembered only as long as the
  // editor stays open.
  return _tplCurrentLayout?.enabled ? _tplCurrentLayout : { enabled: false };
}

export function renderTplLayoutEditor(): void {
  // What is left over is worked out anew at each drawing: all standard cells and active custom
  // fields that stand in no region. An inactive custom field that was already placed keeps its
  // chip but isn't offered again once taken out.
  const placed = new Set(regions.flatMap(cellsOf));
  const fields = templateFieldList.current().filter((field) => field.is_active);
  const free = [...Object.keys(standardCells), ...fields.map((field) => `cf_${field.field_key}`)].filter(
    (key) => !placed.has(key),
  );
  drawInPlace(
    document.getElementById('tplLayoutEditorArea')!,
    html`<p class="text-muted">Drag the fields to where they shall print. Those that are left over don't print.</p>
      <div class="template-regions">
        ${regions.map((region) => regionTemplate(region, TPL_REGIONS[region], cellsOf(region)))}
        ${regionTemplate(palette, 'Left over', free)}
      </div>`,
  );
}

/**
 * For a custom field that is no longer in the list, the key must do: cf_booking reads "Custom:
 * booking".
 */
export function _cellLabelFor(key: string): string {
  if (TPL_CELL_LABELS[key]) return TPL_CELL_LABELS[key];
  if (!key.startsWith('cf_')) return key;
  const custom = templateFieldList.current().find((field) => `cf_${field.field_key}` === key);
  return custom ? `${custom.field_label} (custom)` : `Custom: ${key.slice(3)}`;
}

export function onTplChipDragStart(event: DragEvent, fromRegion: string, index: number, key: string): void {
  // Cells in the palette belong to no stored list, so there is no index from which to remove them
  // later.
  _tplDragData = { fromRegion, fromIndex: fromRegion === palette ? null : index, key };
  event.dataTransfer!.effectAllowed = 'move';
  (event.target as HTMLElement).style.opacity = '0.4';
}

/** Puts the dragged cell before this one. */
export function onTplChipDrop(event: DragEvent, region: string, index: number): void {
  event.preventDefault();
  // The chip lies inside its region, whose own drop handler puts cells at the end; the event must
  // not get that far.
  event.stopPropagation();
  _tplMoveCell(region, index);
}

/** Puts the dragged cell at the region's end. */
export function onTplRegionDrop(event: DragEvent, region: string): void {
  event.preventDefault();
  _tplMoveCell(region, -1);
}

function _tplMoveCell(region: string, wantedIndex: number): void {
  const dragged = _tplDragData;
  // Cleared before anything else, so one drag moves one cell. A drop with no chip behind it, such
  // as a file, ends at the check below.
  _tplDragData = null;
  for (const marked of document.querySelectorAll('.template-region.drop-target'))
    marked.classList.remove('drop-target');
  if (!dragged || !_tplCurrentLayout) return;
  const { fromRegion, fromIndex, key } = dragged;
  let index = wantedIndex;
  if (fromIndex !== null) {
    _tplCurrentLayout.regions[fromRegion]!.splice(fromIndex, 1);
    // Taking the cell out shifts those after it. In a, b, c, dropping a on c asks for index 2; c
    // has moved to 1, so a goes there and the result is b, a, c.
    if (region === fromRegion && index > fromIndex) index -= 1;
  }
  // For the palette, removal is all: the next drawing lists the cell as left over.
  if (region !== palette) {
    _tplCurrentLayout.regions[region] ??= [];
    const cells = _tplCurrentLayout.regions[region];
    // -1 asks for the end.
    if (index < 0 || index > cells.length) cells.push(key);
    else cells.splice(index, 0, key);
  }
  renderTplLayoutEditor();
}

function regionTemplate(region: string, title: string, cells: readonly string[]): TemplateResult {
  // Browsers allow a drop only where dragover was prevented; without that, the drop handlers would
  // never run.
  const mark = (isOver: boolean) => (event: DragEvent) => {
    event.preventDefault();
    (event.currentTarget as HTMLElement).classList.toggle('drop-target', isOver);
  };
  return html`<section class="template-region" aria-label=${title} @dragover=${mark(true)} @dragleave=${mark(false)}
    @drop=${(event: DragEvent) => onTplRegionDrop(event, region)}>
    <h3>${title}</h3>
    ${cells.map(
      (key, index) => html`<button type="button" class="badge template-chip" draggable="true" data-cell=${key}
        @dragstart=${(event: DragEvent) => onTplChipDragStart(event, region, index, key)}
        @dragend=${({ target }: Event) => (target as HTMLElement).style.removeProperty('opacity')}
        @drop=${(event: DragEvent) => onTplChipDrop(event, region, index)}
        @keydown=${(event: KeyboardEvent) => moveByKey(event, region, index, key)}>${_cellLabelFor(key)}</button>`,
    )}</section>`;
}

function moveByKey(event: KeyboardEvent, region: string, index: number, key: string): void {
  const place = regions.indexOf(region as Region);
  const isPlaced = place >= 0;
  // An undefined region means that the key does nothing, as at the first and last place. ArrowDown
  // asks for index + 2 because _tplMoveCell takes off 1 within a region: from 0 it asks for 2 and
  // lands on 1. Enter puts a left-over cell into its home region, a custom field into facts.
  const targets: Record<string, [region: string | undefined, index: number]> = isPlaced
    ? {
        ArrowUp: [index > 0 ? region : undefined, index - 1],
        ArrowDown: [index < cellsOf(region).length - 1 ? region : undefined, index + 2],
        ArrowLeft: [regions[place - 1], -1],
        ArrowRight: [regions[place + 1], -1],
        Delete: [palette, -1],
      }
    : { Enter: [standardCells[key as StandardCellKey]?.region ?? 'facts', -1] };
  const [target, targetIndex] = targets[event.key] ?? [];
  if (!target) return;
  // Reached only for keys that move a chip; others, such as Tab, keep their usual effect.
  event.preventDefault();
  // Poses as a drag, so that keys and mouse share the same move.
  _tplDragData = { fromRegion: region, fromIndex: isPlaced ? index : null, key };
  _tplMoveCell(target, targetIndex!);
  // The chip may now be another button in another region, so it is looked up by its key and
  // focused, and the next arrow carries on from there.
  document.querySelector<HTMLElement>(`#tplLayoutEditorArea [data-cell="${CSS.escape(key)}"]`)?.focus();
}

/**
 * The empty style_config holds no arrangement, so cellsOfRegion goes by the ticked fields alone.
 */
function usualRegions(config: FieldConfig): Record<string, string[]> {
  const template = { field_config: config, style_config: {} };
  return Object.fromEntries(
    regions.map((region) => [region, cellsOfRegion(template, region, templateFieldList.current())]),
  );
}

function cellsOf(region: string): string[] {
  return _tplCurrentLayout?.regions[region] ?? [];
}
