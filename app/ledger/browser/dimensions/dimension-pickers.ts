// The fields by which entry forms say what a record belongs to: its class, its location, and a value of each further
// dimension.
import { addStyles, type Content, draw, html, nothing } from '../../../frame/browser/draw.ts';
import { ComboSelect } from '../../../frame/browser/inputs/combo-select.ts';
import { KeptAnswer } from '../../../frame/browser/kept-answer.ts';
import { chooseStored } from '../../../frame/browser/picker.ts';
import { publish } from '../../../frame/browser/publish.ts';
import { request } from '../../../frame/browser/request.ts';
import { onCompanyChanged } from '../../../frame/browser/state.ts';
import type { Dimension, DimensionValue } from '../../common/dimensions.ts';
import {
  type ClassAndLocation,
  classLocationFields,
  fillClassAndLocation,
  markRequired,
  readClassAndLocation,
  trackingKinds,
} from './class-location-fields.ts';
import styles from './dimension-pickers.css' with { type: 'text' };
import { pathTo } from './hierarchy.ts';

addStyles(styles);

export interface DimensionList {
  dimensions: Dimension[];
  max_custom_dimensions: number;
  custom_enabled_count: number;
  at_cap?: boolean;
}

export interface Assignment {
  dimension_id: number;
  value_id: number;
}

/** An assignment as it comes with a saved record. */
export interface StoredAssignment extends Assignment {
  value_name?: string;
}

interface TrackedRecord extends ClassAndLocation {
  tracking_assignments?: readonly StoredAssignment[];
}

/** What a save sends. A field that is absent leaves the stored value as it is. */
interface TrackingFields extends ClassAndLocation {
  tracking_assignments?: Assignment[];
}

export const dimensionsInUse = new KeptAnswer<DimensionList>('/api/tracking-dimensions');
const valueLists = new Map<number, DimensionValue[]>();
/** Containers whose pickers stand and are filled. Others know nothing of what the record holds. */
const filledContainers = new WeakSet<Element>();

onCompanyChanged(() => dpInvalidateValuesCache());
// These are asked once the pickers stand, and answer at once.
publish({ dpCollectAssignments, dpLoadAssignments });

/** The place for all of it in a form; `prefix` begins the ids, as in `journalClassId` and `journalDimensions`. */
export function trackingFields(prefix: string, further?: Content) {
  return html`<div class="tracking-fields">
    ${further}${classLocationFields(prefix)}<div class="hidden" id="${prefix}Dimensions"></div>
  </div>`;
}

/** Fills the fields for a stored record, or for a new one. To be awaited before the form counts as open. */
export async function fillTrackingFields(prefix: string, record?: TrackedRecord): Promise<void> {
  const containerId = `${prefix}Dimensions`;
  const [{ dims }] = await Promise.all([dpRenderHeaderPickers(containerId), fillClassAndLocation(prefix, record)]);
  const required = dims?.dimensions.filter((dimension) => dimension.is_required) ?? [];
  markRequired(
    prefix,
    required.map((dimension) => dimension.dimension_key),
  );
  dpLoadAssignments(containerId, record?.tracking_assignments);
}

/** What the fields say, under the names that the server takes. Spread it into the body of the save. */
export function readTrackingFields(prefix: string): TrackingFields {
  return { ...readClassAndLocation(prefix), tracking_assignments: dpCollectAssignments(`${prefix}Dimensions`) };
}

/** Whether new records need a class, a location or another value, so that they can't do without these fields. */
export async function needTrackingFields(): Promise<boolean> {
  const { dimensions } = await dpLoadDimensions();
  return dimensions.some((dimension) => dimension.is_enabled && dimension.is_required);
}

/** Puts a picker into the container for each dimension in use, other than class and location. */
export async function dpRenderHeaderPickers(
  containerId: string,
): Promise<{ enabledCustomDims: Dimension[]; dims: DimensionList | null }> {
  const container = document.getElementById(containerId);
  if (!container) return { enabledCustomDims: [], dims: null };
  filledContainers.delete(container);
  const dims = await dpLoadDimensions();
  const enabledCustomDims = dims.dimensions.filter((dimension) => dimension.is_enabled && !hasOwnField(dimension));
  container.classList.toggle('hidden', enabledCustomDims.length === 0);
  container.classList.add('form-grid');
  container.style.gridTemplateColumns = enabledCustomDims.length === 1 ? '1fr' : 'repeat(auto-fit, minmax(220px, 1fr))';
  draw(container, enabledCustomDims.map(pickerTemplate));
  const selects = selectsIn(container);
  await Promise.all(enabledCustomDims.map((dimension, position) => fillPicker(selects[position]!, dimension)));
  // Drawn anew meanwhile, the pickers of that drawing are still empty.
  const areShown = selects.every((select) => select.isConnected);
  if (dims !== noDimensions && areShown) filledContainers.add(container);
  return { enabledCustomDims, dims };
}

/** Sets the pickers to what a saved record carries, also where that value isn't offered any more. */
export function dpLoadAssignments(containerId: string, assignments: readonly StoredAssignment[] | undefined): void {
  const container = document.getElementById(containerId);
  if (!container || !Array.isArray(assignments)) return;
  const stored = new Map<number, StoredAssignment>(assignments.map((each) => [each.dimension_id, each]));
  for (const select of selectsIn(container)) {
    const assignment = stored.get(Number(select.dataset.dimensionId));
    if (assignment) chooseStored(select, assignment.value_id, assignment.value_name ?? 'As stored');
  }
}

/** The chosen values; undefined while the pickers are not there, so that a save leaves the stored ones alone. */
export function dpCollectAssignments(containerId: string): Assignment[] | undefined {
  const container = document.getElementById(containerId);
  if (!container || !filledContainers.has(container)) return undefined;
  return selectsIn(container)
    .filter((select) => select.value !== '')
    .map((select) => ({ dimension_id: Number(select.dataset.dimensionId), value_id: Number(select.value) }));
}

/** Stands for the list when it can't be read. */
const noDimensions: DimensionList = { dimensions: [], max_custom_dimensions: 5, custom_enabled_count: 0 };

export async function dpLoadDimensions(): Promise<DimensionList> {
  try {
    return await dimensionsInUse.read();
  } catch (error) {
    console.error('The tracking dimensions could not be loaded:', error);
    return noDimensions;
  }
}

/** A dimension's values, asked for once; a list that could not be read is asked for again the next time. */
export async function dpLoadValues(dimensionId: number): Promise<DimensionValue[]> {
  const known = valueLists.get(dimensionId);
  if (known) return known;
  try {
    const values = await request<DimensionValue[]>('GET', `/api/tracking-dimensions/${dimensionId}/values`);
    valueLists.set(dimensionId, values);
    return values;
  } catch (error) {
    console.error(`The values of dimension ${dimensionId} could not be loaded:`, error);
    return [];
  }
}

/**
 * To be called after values were added, changed or removed; without an id it forgets those of all dimensions, and which there
 * are: some come with their first value.
 */
export function dpInvalidateValuesCache(dimensionId?: number): void {
  if (dimensionId !== undefined) {
    valueLists.delete(dimensionId);
    return;
  }
  valueLists.clear();
  dimensionsInUse.forget();
}

/** The value's name behind those of its parents: 'Region › North › Leeds'. */
export function dpFormatHierLabel(value: DimensionValue, valuesById: ReadonlyMap<number, DimensionValue>): string {
  return pathTo(value, valuesById)
    .map(({ name }) => name)
    .join(' › ');
}

/** Class and location have fields of their own. What an edition builds in, such as suppliers, is chosen here. */
function hasOwnField({ dimension_key: key }: Dimension): boolean {
  return (trackingKinds as readonly string[]).includes(key);
}

function pickerTemplate({ id, label_singular: label, is_required: isRequired }: Dimension) {
  return html`<label class="field" data-dimension-id=${id}>
    <span>${label}${isRequired ? html` <span class="text-danger">*</span>` : nothing}</span>
    <select class="form-select dp-dim-select" data-dimension-id=${id} data-required=${isRequired ? 'true' : nothing}
      aria-label=${label}><option value="">Loading…</option></select>
  </label>`;
}

async function fillPicker(
  select: HTMLSelectElement,
  { id, label_singular: label, is_required: isRequired }: Dimension,
) {
  const values = await dpLoadValues(id);
  const valuesById = new Map(values.map((value) => [value.id, value]));
  const placeholder = isRequired ? '-- Required --' : `-- No ${label} --`;
  draw(select, [
    html`<option value="">${placeholder}</option>`,
    ...values
      .filter((value) => value.is_active)
      .map((value) => html`<option value=${value.id}>${dpFormatHierLabel(value, valuesById)}</option>`),
  ]);
  ComboSelect.attach(select, { placeholder });
}

function selectsIn(container: Element): HTMLSelectElement[] {
  return [...container.querySelectorAll<HTMLSelectElement>('.dp-dim-select')];
}
