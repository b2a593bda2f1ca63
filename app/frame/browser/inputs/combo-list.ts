// The one suggestion list that every combo box of the page shares. It draws a window of long lists: the first
// hundred matches, more as the user scrolls or moves on, and says how many there are beyond it.
import { drawInPlace, html, nothing, type TemplateResult } from '../draw.ts';
import { placeOf, windowSize } from '../placement.ts';
import type { Choice } from './option-ranking.ts';

const drawnAtOnce = 100;
const leastWidth = 260;
const edgeGap = 8;

interface ListState {
  field: HTMLInputElement | null;
  /** All matches; commands of the form stand at the end. */
  items: readonly Choice[];
  /** The highlighted item; -1 for none. */
  index: number;
  /** Without typed text the list is browsed under its group headings. */
  browsing: boolean;
  /** What stands in place of an empty list. */
  emptyText: string;
  /** The items drawn, from `start` to before `end`. Commands are always drawn. */
  start: number;
  end: number;
}

const shown: ListState = { field: null, items: [], index: -1, browsing: true, emptyText: '', start: 0, end: 0 };
let element: HTMLElement | undefined;
let pickListener: (field: HTMLInputElement, value: string) => void = () => {};

/** Calls the listener when an item is pressed with the mouse. */
export function onListPicked(listener: typeof pickListener): void {
  pickListener = listener;
}

export function openList(
  field: HTMLInputElement,
  items: readonly Choice[],
  index: number,
  browsing: boolean,
  emptyText: string,
): void {
  const start = index < drawnAtOnce ? 0 : index - drawnAtOnce / 2;
  Object.assign(shown, { field, items, index, browsing, emptyText, start, end: start + drawnAtOnce });
  const list = listElement();
  drawItems();
  list.hidden = false;
  field.setAttribute('aria-expanded', 'true');
  placeList();
  const active = activeElement();
  list.scrollTop = active ? Math.max(0, active.offsetTop - list.clientHeight / 2) : 0;
}

/** Closes the list; with a field, only when the list is that field's. */
export function closeList(field = shown.field): void {
  if (!shown.field || shown.field !== field) return;
  shown.field.setAttribute('aria-expanded', 'false');
  shown.field.removeAttribute('aria-activedescendant');
  shown.field = null;
  listElement().hidden = true;
}

export function isListOpen(field: HTMLInputElement): boolean {
  return shown.field === field;
}

/** Whether the open list shows everything because nothing was typed. */
export function isBrowsing(): boolean {
  return shown.browsing;
}

export function highlightedChoice(): Choice | undefined {
  return shown.items[shown.index];
}

/** Moves the highlight by one and around both ends. */
export function moveHighlight(step: 1 | -1): void {
  const count = shown.items.length;
  if (count === 0) return;
  shown.index = shown.index < 0 && step < 0 ? count - 1 : (shown.index + step + count) % count;
  const lastChoice = count - commandCount();
  if (shown.index < lastChoice && (shown.index < shown.start || shown.index >= shown.end)) {
    shown.start = Math.max(0, shown.index - drawnAtOnce / 2);
    shown.end = shown.start + drawnAtOnce;
  }
  drawItems();
  activeElement()?.scrollIntoView({ block: 'nearest' });
}

function listElement(): HTMLElement {
  if (element) return element;
  element = document.createElement('div');
  element.className = 'cs-list';
  element.id = 'comboList';
  element.setAttribute('role', 'listbox');
  element.hidden = true;
  element.addEventListener('mousedown', (event) => {
    // The text field keeps the focus, also while the scroll bar is dragged.
    event.preventDefault();
    const item = (event.target as Element).closest<HTMLElement>('.cs-list-item');
    if (item && shown.field) pickListener(shown.field, item.dataset.value!);
  });
  element.addEventListener('scroll', drawMoreAtTheEdge, { passive: true });
  document.body.append(element);
  window.addEventListener('resize', placeList);
  window.addEventListener('scroll', placeList, { capture: true, passive: true });
  return element;
}

function drawItems(): void {
  const { items, start, index, field } = shown;
  const choices = items.length - commandCount();
  const end = Math.min(shown.end, choices);
  drawInPlace(
    listElement(),
    items.length === 0
      ? html`<div class="cs-list-none">${shown.emptyText}</div>`
      : [
          moreRow(start),
          items.slice(start, end).map((choice, offset) => [heading(start + offset), itemRow(choice, start + offset)]),
          moreRow(choices - end),
          items.slice(choices).map((choice, offset) => itemRow(choice, choices + offset)),
        ],
  );
  if (index >= 0) field?.setAttribute('aria-activedescendant', `comboItem${index}`);
  else field?.removeAttribute('aria-activedescendant');
}

/** The group's name, before the first item drawn of each group. */
function heading(index: number): TemplateResult | typeof nothing {
  const group = shown.items[index]!.group;
  const before = index > shown.start ? shown.items[index - 1]!.group : '';
  return shown.browsing && group && group !== before ? html`<div class="cs-list-group">${group}</div>` : nothing;
}

function itemRow(choice: Choice, index: number): TemplateResult {
  const isActive = index === shown.index;
  const classes = `cs-list-item${choice.special ? ' cs-list-special' : ''}${isActive ? ' active' : ''}`;
  const note = choice.note ?? (shown.browsing ? '' : choice.group);
  const tag = note ? html`<span class="cs-list-tag">${note}</span>` : nothing;
  return html`<div class=${classes} id=${`comboItem${index}`} role="option" aria-selected=${isActive}
    data-i=${index} data-value=${choice.value} style=${`--depth: ${(shown.browsing && choice.depth) || 0}`}
    ><span>${choice.label}${choice.code ? html` <small>(${choice.code})</small>` : nothing}</span>${tag}</div>`;
}

function moreRow(count: number): TemplateResult | typeof nothing {
  return count > 0
    ? html`<div class="cs-list-more">${count.toLocaleString('en-US')} more, type to find them</div>`
    : nothing;
}

/** Lets the mouse wheel browse the whole list although only a part of it is drawn. */
function drawMoreAtTheEdge(): void {
  const list = listElement();
  const choices = shown.items.length - commandCount();
  if (shown.end < choices && list.scrollTop + list.clientHeight > list.scrollHeight - list.clientHeight) {
    shown.end += drawnAtOnce;
    drawItems();
  } else if (shown.start > 0 && list.scrollTop < list.clientHeight) {
    const heightBefore = list.scrollHeight;
    shown.start = Math.max(0, shown.start - drawnAtOnce);
    drawItems();
    list.scrollTop += list.scrollHeight - heightBefore;
  }
}

function commandCount(): number {
  const firstCommand = shown.items.findIndex((choice) => choice.special);
  return firstCommand < 0 ? 0 : shown.items.length - firstCommand;
}

function activeElement(): HTMLElement | null {
  return listElement().querySelector<HTMLElement>('.active');
}

function placeList(): void {
  if (!shown.field) return;
  const { style } = listElement();
  const box = placeOf(shown.field);
  const page = windowSize();
  const width = Math.max(box.width, leastWidth);
  const below = page.height - box.bottom - 12;
  const above = box.top - 12;
  const opensUp = below < 240 && above > below;
  style.width = `${width}px`;
  style.left = `${Math.max(edgeGap, Math.min(box.left, page.width - width - edgeGap))}px`;
  style.maxHeight = `${Math.min(300, Math.max(120, opensUp ? above : below))}px`;
  style.top = opensUp ? 'auto' : `${box.bottom + 2}px`;
  style.bottom = opensUp ? `${page.height - box.top + 2}px` : 'auto';
}
