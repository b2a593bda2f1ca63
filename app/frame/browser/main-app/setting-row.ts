// A row of the settings: what it does on the left, the choice on the right.
import { type Content, html, nothing, type TemplateResult } from '../draw.ts';

interface SwitchRow {
  id: string;
  title: Content;
  /** What it is good for, below the title. */
  hint?: Content;
  isOn?: boolean;
  /** Absent where a button beside it saves. */
  onChange?(event: Event): unknown;
}

export function switchRow({ id, title, hint, isOn = false, onChange }: SwitchRow): TemplateResult {
  return html`<label class="setting"><span><strong>${title}</strong>${hint ? html`<p>${hint}</p>` : nothing}</span>
    <input type="checkbox" class="switch" id=${id} ?checked=${isOn} @change=${onChange ?? nothing}></label>`;
}

/** A row whose choice is no switch: a field, a list or a button. */
export function settingRow(title: Content, choice: Content, hint?: Content): TemplateResult {
  return html`<label class="setting"><span><strong>${title}</strong>${hint ? html`<p>${hint}</p>` : nothing}</span>${choice}</label>`;
}
