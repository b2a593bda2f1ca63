// The class and location fields of entry forms. They show while the company tracks the one or the other, and offer the
// active entries of its two lists.

import { draw, html } from '../../../frame/browser/draw.ts';
import { ComboSelect } from '../../../frame/browser/inputs/combo-select.ts';
import { KeptAnswer } from '../../../frame/browser/kept-answer.ts';
import { SharedList } from '../../../frame/browser/lists.ts';
import { onCompanyChanged, state } from '../../../frame/browser/state.ts';
import type { TrackingSettings } from '../../common/dimensions.ts';

/** A class or a location. */
export interface TrackingEntry {
  id: number;
  name: string;
  parent_id: number | null;
  parent_name: string | null;
  is_active: boolean;
}

export const trackingLists = {
  class: {
    word: 'Class',
    plural: 'Classes',
    setting: 'track_classes',
    column: 'class_id',
    path: '/api/classes',
    list: new SharedList<TrackingEntry>({ path: '/api/classes' }),
  },
  location: {
    word: 'Location',
    plural: 'Locations',
    setting: 'track_locations',
    column: 'location_id',
    path: '/api/tracking-locations',
    list: new SharedList<TrackingEntry>({ path: '/api/tracking-locations' }),
  },
} as const;

export type TrackingKind = keyof typeof trackingLists;

export const trackingKinds = ['class', 'location'] as const;

/** What a record says of its class and location. */
export type ClassAndLocation = Partial<Record<'class_id' | 'location_id', number | null>>;

const notTracked: TrackingSettings = { track_classes: false, track_locations: false };
export const trackingSettings = new KeptAnswer<TrackingSettings>('/api/tracking-settings');
const settingsListeners = new Set<() => void>();
let settings = notTracked;

trackingLists.class.list.onChange(populateClassDropdowns);
trackingLists.location.list.onChange(populateLocationDropdowns);
onCompanyChanged(() => takeTrackingSettings(notTracked));

/** The fields for a form; `prefix` begins their ids, as in `journalClassId`. */
export function classLocationFields(prefix: string) {
  const field = (kind: TrackingKind) => {
    const id = `${prefix}${trackingLists[kind].word}`;
    return html`<label class="field hidden" id="${id}Field"><span>${trackingLists[kind].word}
        <span class="text-danger hidden">*</span></span>
      <select class="form-select ${kind}-dropdown" id="${id}Id" aria-label=${trackingLists[kind].word}></select></label>`;
  };
  return html`<div class="form-grid hidden" id="${prefix}ClassLocationRow">${trackingKinds.map(field)}</div>`;
}

/** Puts a record's class and location into the form's fields, or empties them for a new record. It never fails. */
export async function fillClassAndLocation(prefix: string, record?: ClassAndLocation): Promise<void> {
  await loadTrackingSettings();
  await Promise.all(trackedKinds().map((kind) => loadQuietly(trackingLists[kind].list)));
  for (const kind of trackingKinds) {
    const select = fieldOf(prefix, kind);
    const storedId = String(record?.[trackingLists[kind].column] ?? '');
    select.dataset.storedId = storedId;
    offerEntries(select, kind);
    select.value = storedId;
    ComboSelect.attach(select, { placeholder: emptyText(kind) });
  }
}

/** Marks the fields without which the server refuses a record. */
export function markRequired(prefix: string, required: readonly string[]): void {
  for (const kind of trackingKinds) {
    const mark = fieldOf(prefix, kind).closest('.field')!.querySelector('.text-danger')!;
    mark.classList.toggle('hidden', !required.includes(kind));
  }
}

/** What the fields say. A field that isn't shown says nothing, so that the record keeps what it has. */
export function readClassAndLocation(prefix: string): ClassAndLocation {
  return Object.fromEntries(
    trackedKinds().map((kind) => [trackingLists[kind].column, Number(fieldOf(prefix, kind).value) || null]),
  );
}

/** Which of the two lists the company uses. */
export function trackedKinds(): TrackingKind[] {
  return trackingKinds.filter((kind) => settings[trackingLists[kind].setting]);
}

/** Calls the listener whenever that may have changed. */
export function onTrackingSettings(listener: () => void): void {
  settingsListeners.add(listener);
}

/** Takes over settings that the server has answered. */
export function takeTrackingSettings(answered: TrackingSettings): void {
  settings = answered;
  updateJournalClassLocationVisibility();
  for (const listener of settingsListeners) listener();
}

/** Reads whether classes and locations are tracked. */
export async function readTrackingSettings(): Promise<void> {
  trackingSettings.forget();
  await takeKeptSettings();
}

async function takeKeptSettings(): Promise<void> {
  if (state.companyId !== null) takeTrackingSettings(await trackingSettings.read());
}

/** The same for forms, as it was within the last minute. When it fails, everything stays as it was. */
export async function loadTrackingSettings(): Promise<void> {
  try {
    await takeKeptSettings();
  } catch (error) {
    console.error('The tracking settings could not be loaded:', error);
  }
}

/** To be called after classes or locations were changed elsewhere than in their own lists. */
export async function reloadTracking(): Promise<void> {
  trackingSettings.forget();
  await loadTrackingSettings();
  await Promise.all(trackedKinds().map((kind) => trackingLists[kind].list.reload()));
}

/** Shows the fields of what is tracked, in every entry form of the page. */
export function updateJournalClassLocationVisibility(): void {
  const show = (part: string, isShown: boolean) => {
    for (const element of document.querySelectorAll(`[id$="${part}"]`)) element.classList.toggle('hidden', !isShown);
  };
  show('ClassLocationRow', trackedKinds().length > 0);
  show('ClassField', settings.track_classes);
  show('LocationField', settings.track_locations);
}

export function populateClassDropdowns(): void {
  populate('class');
}

export function populateLocationDropdowns(): void {
  populate('location');
}

function populate(kind: TrackingKind): void {
  for (const select of document.querySelectorAll<HTMLSelectElement>(`.${kind}-dropdown`)) offerEntries(select, kind);
}

/** Keeps the choice, and offers the record's own entry even when it is no longer active. */
function offerEntries(select: HTMLSelectElement, kind: TrackingKind): void {
  const { word, list } = trackingLists[kind];
  const { value, dataset } = select;
  const isStored = ({ id }: TrackingEntry) => String(id) === dataset.storedId;
  const offered = list.current().filter((entry) => entry.is_active || isStored(entry));
  draw(select, [
    html`<option value="">${emptyText(kind)}</option>`,
    ...offered.map(
      (entry) => html`<option value=${entry.id}>${entry.name}${entry.is_active ? '' : ' (inactive)'}</option>`,
    ),
  ]);
  // The list did not load, but the record keeps what it has.
  if (dataset.storedId && !offered.some(isStored)) select.add(new Option(`${word} as stored`, dataset.storedId));
  select.value = value;
  if (select.selectedIndex < 0) select.value = '';
}

function emptyText(kind: TrackingKind): string {
  return `-- No ${trackingLists[kind].word} --`;
}

function loadQuietly(list: SharedList<TrackingEntry>): Promise<unknown> {
  return list.load().catch((error) => console.error('A list could not be loaded:', error));
}

function fieldOf(prefix: string, kind: TrackingKind): HTMLSelectElement {
  return document.getElementById(`${prefix}${trackingLists[kind].word}Id`) as HTMLSelectElement;
}
