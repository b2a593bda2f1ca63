// Periods with a name, such as "Last Month", offered beside two date fields, which they fill.
import { draw, html } from '../../frame/browser/draw.ts';
import { field } from '../../frame/browser/form.ts';
import { todayLocal } from '../../frame/browser/local-dates.ts';
import { state } from '../../frame/browser/state.ts';
import { datePresets, type ResolvedPreset, resolveDatePreset } from '../common/date-presets.ts';

export interface DatePresetOptions {
  /** An empty element. */
  containerId: string;
  fromInputId: string;
  toInputId: string;
  initialPreset?: string;
  /** Hears what the user has chosen; without a period where they type the dates themselves. */
  onChange?(presetKey: string, resolved: ResolvedPreset | null): unknown;
}

const attached = new Map<string, DatePresetOptions>();

export function attachDatePresetDropdown(options: DatePresetOptions): void {
  const { containerId, fromInputId, toInputId, initialPreset = 'custom' } = options;
  const container = document.getElementById(containerId);
  if (!container) return;
  attached.set(containerId, options);
  draw(
    container,
    html`<select class="form-select" id="${containerId}_sel" aria-label="Period"
      @change=${() => setDatePreset(containerId, getSelectedDatePreset(containerId))}
      >${datePresets.map(({ key, label }) => html`<option value=${key}>${label}</option>`)}</select>`,
  );
  for (const id of [fromInputId, toInputId])
    document.getElementById(id)?.addEventListener('change', () => fillPeriod(containerId, 'custom'));
  if (initialPreset !== 'custom') setDatePreset(containerId, initialPreset);
}

/** 'custom' when the dates were typed. */
export const getSelectedDatePreset = (containerId: string): string =>
  (document.getElementById(`${containerId}_sel`) as HTMLSelectElement | null)?.value || 'custom';

/** As if the user had chosen it. */
export function setDatePreset(containerId: string, presetKey: string): void {
  const resolved = fillPeriod(containerId, presetKey);
  attached.get(containerId)?.onChange?.(getSelectedDatePreset(containerId), resolved);
}

/** Chooses it without a word to whoever listens. Answers the period, or null for dates that the user types. */
export function fillPeriod(containerId: string, presetKey: string): ResolvedPreset | null {
  const options = attached.get(containerId);
  if (!options) return null;
  field(`${containerId}_sel`).value = presetKey || 'custom';
  const resolved = resolveDatePreset(presetKey, todayLocal(), state.company?.fiscal_year_end ?? null);
  if (!resolved?.startDate || !resolved.endDate) return null;
  field(options.fromInputId).value = resolved.startDate;
  field(options.toInputId).value = resolved.endDate;
  return resolved;
}
