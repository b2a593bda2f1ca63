// The parts of a paper that templates switch and move. A text can stand anywhere, and looks as its place asks.
import type { DocumentRecord } from './document-record.ts';
import type { WayToPay } from './payment-block.ts';
import { cellsOfRegion, type Region, type StandardCellKey } from './templates.ts';

export interface Labelled {
  label: string;
  value: string;
  strong?: boolean;
  /** Not about the document itself: on pages for window envelopes it stands below the address. */
  isExtra?: boolean;
}

export interface Note {
  title?: string;
  text: string;
  muted?: boolean;
}

export interface ScheduleRow {
  label: string;
  amount: string;
  due: string;
  isPaid: boolean;
}

export type EndSection =
  { type: 'schedule'; rows: ScheduleRow[] } | { type: 'ways'; ways: WayToPay[] } | { type: 'text'; text: string };

/** A text, or a section that always follows the totals. */
export interface Cell {
  label: string;
  text?: string | null | undefined;
  section?: EndSection | null;
  strong?: boolean;
  muted?: boolean;
  isExtra?: boolean;
  /** It needs no label where it has a line of its own. */
  speaksForItself?: boolean;
}

/** By the keys of templates. Cells without a value are passed over. */
export type Cells = Partial<Record<StandardCellKey, Cell>> & Record<`cf_${string}`, Cell>;

/** Puts the cells where the document's template wants them. */
export function arrangeCells({ template = null, template_fields: fields = [], ...record }: DocumentRecord, own: Cells) {
  const cells: Cells = { ...own };
  for (const { field_key: key, field_label: label } of fields)
    cells[`cf_${key}`] = { label, text: customText(record.custom_fields?.[key]), isExtra: true };
  const cellsAt = (region: Region) =>
    cellsOfRegion(template, region, fields).flatMap((key) => cells[key as keyof Cells] ?? []);
  const [facts, notes, end] = [cellsAt('facts'), cellsAt('notes'), cellsAt('end')];
  return {
    facts: facts.flatMap(factOf),
    notes: notes.flatMap(noteOf),
    end: [...[...facts, ...notes].flatMap(({ section }) => section ?? []), ...end.flatMap(endOf)],
  };
}

function factOf({ label, text, strong, isExtra }: Cell): Labelled[] {
  return text?.trim() ? [{ label, value: text.trim(), strong, isExtra }] : [];
}

function noteOf({ label, text, muted, speaksForItself }: Cell): Note[] {
  return text?.trim() ? [{ text: text.trim(), muted, title: speaksForItself ? undefined : label }] : [];
}

function endOf({ label, text, section, speaksForItself }: Cell): EndSection[] {
  if (section) return [section];
  return text?.trim() ? [{ type: 'text', text: speaksForItself ? text.trim() : `${label}: ${text.trim()}` }] : [];
}

function customText(value: unknown): string {
  if (typeof value === 'boolean') return value ? 'Yes' : '';
  return typeof value === 'string' || typeof value === 'number' ? String(value) : '';
}
