// What stands in the form of a document, from its head to its totals.
import { type Content, html, nothing } from '../../frame/browser/draw.ts';
import { capitalize } from '../../frame/browser/format.ts';
import { trackingFields } from '../../ledger/browser/dimensions/dimension-pickers.ts';
import { type DocumentLines, documentSheet, type LineClasses, lineButtons } from './document-lines.ts';
import { type TotalsParts, totalsFields } from './document-totals.ts';
import { type PartyOptions, partyField } from './form-party.ts';

export interface DocumentFormLayout extends PartyOptions {
  /** Begins the columns of number and date (`trip_number`, `trip_date`), and the ids of all fields (`tripDate`). */
  prefix: string;
  /** As people call it: 'trip'. */
  type: string;
  /** It has class, location and dimensions. */
  isTagged?: boolean;
  /** Nobody types its number. */
  isUnnumbered?: boolean;
  totals: TotalsParts;
  classes?: LineClasses;
  /** Further fields beside number and date. One that is named like its column is filled and sent by itself. */
  head?: Content;
  /** Between the head and the lines. */
  aboveLines?: Content;
  /** In the line of class and location. */
  besideTags?: Content;
  /** Below the notes, beside the totals. */
  besideTotals?: Content;
  notesTitle?: string;
  /** In place of the one button that saves. */
  saveButtons?: Content;
  /** Names of fields that other code knows by them. */
  names?: { customer: string; number: string; date: string };
}

export function bodyTemplate(layout: DocumentFormLayout): Content {
  const { prefix, type, isTagged, isUnnumbered, totals, classes, names } = layout;
  const word = capitalize(lastWord(type));
  return html`<div class="form-head">
      ${partyField(layout, names?.customer)}
      ${
        isUnnumbered
          ? nothing
          : html`<label class="field"><span>${word} number</span><input class="form-input" id="${prefix}Number"
              name=${names?.number ?? `${prefix}_number`} maxlength="50" autocomplete="off"></label>`
      }
      <label class="field"><span>${word} date</span><input class="form-input" type="date" id="${prefix}Date"
        name=${names?.date ?? `${prefix}_date`} required></label>
      ${layout.head}
    </div>
    ${layout.aboveLines}${isTagged ? trackingFields(prefix, layout.besideTags) : nothing}
    ${documentSheet(prefix, classes)}
    <div class="form-end">
      <div class="stack">
        <label class="field"><span>${layout.notesTitle ?? 'Notes'}</span>
          <textarea class="form-textarea" id="${prefix}Notes" name="notes" rows="2"></textarea></label>
        ${layout.besideTotals}
      </div>
      ${totalsFields(prefix, totals)}
    </div>`;
}

export function footerTemplate({ type, party, saveButtons }: DocumentFormLayout, lines: () => DocumentLines): Content {
  const save = html`<button type="submit" class="btn btn-primary">Save ${lastWord(type)}</button>`;
  return html`${lineButtons(lines, party === 'customer')}<span class="spacer"></span>
    <button type="button" class="btn btn-quiet" data-close>Cancel</button>${saveButtons ?? save}`;
}

/** 'order' for a purchase order. */
export const lastWord = (type: string): string => type.split(' ').at(-1)!;
