// The block of the settings that fits the print to the company's check stock.
import { addStyles, draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { switchRow } from '../../../frame/browser/main-app/setting-row.ts';
import { confirmDialog } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { openPaper, printPage } from '../../../frame/browser/paper.ts';
import { readPicture } from '../../../frame/browser/picture-file.ts';
import { request } from '../../../frame/browser/request.ts';
import { capitalizeFirst } from '../../../frame/common/words.ts';
import {
  type CheckField,
  type CheckPositions,
  type CheckPrintSettings,
  checkLayouts,
} from '../../common/print-settings.ts';
import { alignmentPage } from './alignment-page.ts';
import { currentCheckSettings, type LoadedSettings, readCheckSettings } from './check-settings.ts';
import styles from './print-settings.css' with { type: 'text' };

addStyles(styles);

/**
 * The fields are saved by PUT to this address, while the signature picture goes by POST and DELETE
 * to `/signature` below it. So the picture is stored on its own, apart from the Save button.
 */
const path = '/api/check-print-settings';
/**
 * Fills the `accept` of the file input, which merely guides the browser's file picker. The message
 * given to `readPicture` for a wrong type names the same formats, so the two lists have to change
 * together.
 */
const pictureTypes = ['image/png', 'image/jpeg', 'image/gif', 'image/svg+xml', 'image/webp'];

/**
 * Drives the table of places, the reading of it and the reset. The key becomes part of the input
 * ids, as in `pos_memo_x`, and is also the key in the saved positions, so renaming one here
 * changes both.
 */
const CHECK_POSITION_FIELDS: readonly { key: CheckField; label: string; hasWidth: boolean }[] = [
  { key: 'date', label: 'Date', hasWidth: false },
  { key: 'payee', label: 'Payee', hasWidth: false },
  { key: 'amount_numeric', label: 'Amount', hasWidth: false },
  { key: 'amount_words', label: 'Amount in words', hasWidth: false },
  { key: 'payee_address', label: 'Address', hasWidth: false },
  { key: 'memo', label: 'Memo', hasWidth: false },
  { key: 'signature', label: 'Signature', hasWidth: true },
];

/**
 * The id finds the checkbox on the page and the name is the key in the saved settings.
 * `readFields` goes through this list too, but casts the result, so the compiler won't notice a
 * name that is missing from the cast there.
 */
const switches: [id: string, name: keyof CheckPrintSettings, title: string, hint?: string][] = [
  ['checkShowDollarSign', 'show_dollar_sign', 'Print a dollar sign', 'Off where the stock has one already.'],
  [
    'checkFillAmountWords',
    'fill_amount_words',
    'Fill the line of the amount in words',
    'Asterisks behind the words, so that nobody can add to them.',
  ],
  ['checkPrintPayeeAddress', 'print_payee_address', "Print the payee's address", 'For window envelopes.'],
  [
    'checkPrintVoucherStubs',
    'print_voucher_stubs',
    'Print stubs',
    'What the check is for, on both parts below it. For sheets with one check at the top.',
  ],
];

/** The place in the settings, once they have been shown. */
let block: HTMLElement | null = null;

/**
 * The container is kept before the settings are awaited, so a load that ends in the meantime can
 * already draw into it. A failed read rejects to the caller here, whereas `loadCheckPrintSettings`
 * catches it.
 */
export async function showCheckPrintSettings(container: HTMLElement): Promise<void> {
  block = container;
  renderCheckPrintSettingsUI(await readCheckSettings());
}

/**
 * Reads the settings again and redraws the block if there is one. A failure goes to the console
 * alone and leaves what is drawn as it was.
 */
export async function loadCheckPrintSettings(): Promise<void> {
  try {
    renderCheckPrintSettingsUI(await readCheckSettings());
  } catch (error) {
    console.error('The settings for printing checks could not be read:', error);
  }
}

function renderCheckPrintSettingsUI(settings: LoadedSettings): void {
  // The settings can be loaded before anyone has opened the block; then there is nothing to draw
  // into.
  if (!block) return;
  draw(block, [
    choiceRow('checksPerPage', 'Sheet Format', settings.checks_per_page, [
      [1, '1 check per page'],
      [3, '3 checks per page'],
    ]),
    html`<div id="checkPositionSection">
      ${choiceRow(
        'checkLayout',
        'Place of the check',
        settings.check_layout,
        checkLayouts.map((layout) => [layout, capitalizeFirst(layout)]),
      )}</div>`,
    html`<div id="checkMultiCheckSection">
      ${numberRow('checkTopMargin', 'Above the first check', settings.top_margin, 'in')}
      ${numberRow('checkSlotHeight', 'From one check to the next', settings.slot_height, 'in')}</div>`,
    positionRows(settings.positions),
    numberRow('checkFontSize', 'Size of the letters', settings.font_size, 'pt'),
    switches.map(([id, name, title, hint]) =>
      switchRow({ id, title, hint, isOn: settings[name] === true, onChange: () => {} }),
    ),
    signatureRows(settings),
    html`<div class="setting"><span><strong>Alignment test</strong>
        <p>Print it on plain paper and hold it with your stock against the light. It shows what stands here, saved or not.</p></span>
      <button type="button" class="btn" @click=${printAlignmentTest}>Print Alignment Test Page</button></div>`,
    html`<div class="save-bar writes">
      <button type="button" class="btn btn-primary" @click=${saveCheckPrintSettings}>Save Settings</button></div>`,
  ]);
  // Has to follow the drawing, since it looks up the checked radio button and both sections in the
  // page.
  updateCheckSheetModeUI();
}

export async function saveCheckPrintSettings(): Promise<void> {
  try {
    await request('PUT', path, readFields());
    showNotice('Check print settings saved!', 'success');
    // This handles its own failure, so a save that went through isn't reported as failed when just
    // the reading afterwards goes wrong.
    await loadCheckPrintSettings();
  } catch (error) {
    showFailure(error, '', 'Failed to save');
  }
}

/**
 * Takes the values from the page, not from the loaded settings, so it needs the block to be drawn.
 * The picture and its type are left out of the result because they are saved separately.
 */
function readFields(): Omit<CheckPrintSettings, 'signature_image' | 'signature_mime_type'> {
  // `parseFloat` reads as far as it can: '3.5in' gives 3.5, and an empty field gives NaN, which
  // becomes 0. For the size of the letters and the distance between checks 0 is no usable value,
  // so they fall back to 12 and 3.5; the top margin may be 0.
  const number = (id: string) => Number.parseFloat(field(id).value) || 0;
  return {
    check_layout: (chosen('checkLayout') || 'top') as CheckPrintSettings['check_layout'],
    positions: collectCheckPositionsFromUI(),
    print_signature: field('checkPrintSignature').checked,
    font_size: number('checkFontSize') || 12,
    checks_per_page: chosen('checksPerPage') === '3' ? 3 : 1,
    top_margin: number('checkTopMargin'),
    slot_height: number('checkSlotHeight') || 3.5,
    ...(Object.fromEntries(switches.map(([id, name]) => [name, field(id).checked])) as Pick<
      CheckPrintSettings,
      'show_dollar_sign' | 'fill_amount_words' | 'print_payee_address' | 'print_voucher_stubs'
    >),
  };
}

/**
 * Builds one place per key from the inputs. Empty or unreadable coordinates count as 0, which is a
 * valid place at the edge, but a width of 0 becomes 2.3.
 */
function collectCheckPositionsFromUI(): CheckPositions {
  const inches = (key: string, part: string) => Number.parseFloat(field(`pos_${key}_${part}`).value) || 0;
  return Object.fromEntries(
    CHECK_POSITION_FIELDS.map(({ key, hasWidth }) => {
      const place = { x: inches(key, 'x'), y: inches(key, 'y') };
      return [key, hasWidth ? { ...place, width: inches(key, 'w') || 2.3 } : place];
    }),
  ) as CheckPositions;
}

/**
 * Shows the place of the check for one per sheet, or the margin and distance for three. The other
 * section is hidden, not removed, so `readFields` still finds its inputs and a save keeps their
 * values.
 */
function updateCheckSheetModeUI(): void {
  const hasThree = chosen('checksPerPage') === '3';
  document.getElementById('checkPositionSection')!.classList.toggle('hidden', hasThree);
  document.getElementById('checkMultiCheckSection')!.classList.toggle('hidden', !hasThree);
}

/**
 * Changes the inputs and nothing on the server. Before the settings have been read there are no
 * defaults to write, and it does nothing.
 */
function resetCheckPrintPositions(): void {
  const settings = currentCheckSettings();
  if (!settings) return;
  writePositions(settings.defaults);
  showNotice('Positions reset to defaults (click Save to persist)', 'info');
}

function writePositions(positions: CheckPositions): void {
  for (const { key } of CHECK_POSITION_FIELDS) {
    // A place without a width leaves `width` undefined. The table has no width input in such a
    // row, which the test for `input` below passes over.
    const { x, y, width } = positions[key];
    for (const [part, value] of Object.entries({ x, y, w: width })) {
      const input = field(`pos_${key}_${part}`);
      if (input) input.value = String(value ?? '');
    }
  }
}

/**
 * Stores the picture at once, without waiting for Save. The input is emptied at the end even after
 * a failure, since browsers fire no change event when the same file is chosen twice in a row.
 */
async function uploadCheckSignature({ target }: Event): Promise<void> {
  const input = target as HTMLInputElement;
  const [file] = input.files ?? [];
  if (!file) return;
  try {
    const picture = await readPicture(
      file,
      'Signature image too large. Max 2MB.',
      'Invalid image type. Allowed: PNG, JPEG, GIF, SVG, WebP',
    );
    if (!picture) return;
    await request('POST', `${path}/signature`, { signature_image: picture.data, signature_mime_type: picture.type });
    showNotice('Signature uploaded!', 'success');
    await showSignature();
  } catch (error) {
    showFailure(error, '', 'Upload failed');
  } finally {
    // The same file can be picked again.
    input.value = '';
  }
}

/**
 * Removes the stored picture at once, but after a confirmation, and then redraws the preview.
 */
async function removeCheckSignature(): Promise<void> {
  const message = 'Remove the uploaded signature image?';
  if (!(await confirmDialog({ title: 'Remove signature', message, confirmText: 'Remove' }))) return;
  try {
    await request('DELETE', `${path}/signature`);
    showNotice('Signature removed', 'success');
    await showSignature();
  } catch {
    showNotice('Failed to remove', 'error');
  }
}

/** What else was typed in the block and not saved yet stays. */
async function showSignature(): Promise<void> {
  // Redraws the preview alone with freshly read settings. Redrawing the whole block here would put
  // unsaved entries at risk.
  draw(document.getElementById('checkSignature')!, signaturePicture(await readCheckSettings()));
}

/**
 * Opens the window before anything is awaited, because browsers tend to block pop-ups that don't
 * follow directly from a click.
 */
async function printAlignmentTest(): Promise<void> {
  const settings = currentCheckSettings();
  const paper = settings && openPaper('Pop-up blocked. Allow pop-ups to print checks.');
  // The fields on the page override the loaded settings, while the signature picture comes from
  // the loaded ones, as `readFields` has none.
  if (paper) await printPage(paper, alignmentPage({ ...settings, ...readFields() }));
}

/**
 * Gives '' when the block isn't shown or no button of that name is checked. The callers turn that
 * into 'top' and one check per page.
 */
function chosen(name: string): string {
  return block?.querySelector<HTMLInputElement>(`input[name="${name}"]:checked`)?.value ?? '';
}

/**
 * The choice is compared with `===`, so the value needs the same type: the number 3 checks '3
 * checks per page', the string '3' would check nothing. Read back through `chosen`, it is a
 * string.
 */
function choiceRow(
  name: string,
  title: string,
  value: unknown,
  choices: readonly (readonly [value: string | number, label: string])[],
): TemplateResult {
  return html`<div class="setting" role="radiogroup" aria-label=${title}><span><strong>${title}</strong></span><span class="toolbar">
    ${choices.map(
      ([
        choice,
        label,
      ]) => html`<label class="checkbox"><input type="radio" name=${name} value=${choice} ?checked=${choice === value}
        @change=${updateCheckSheetModeUI}> ${label}</label>`,
    )}</span></div>`;
}

function numberRow(id: string, title: string, value: number, unit: string): TemplateResult {
  return html`<label class="setting"><span><strong>${title}</strong></span><span class="with-unit">
    <input class="form-input amount" id=${id} inputmode="decimal" value=${value}> ${unit}</span></label>`;
}

function positionRows(positions: CheckPositions): TemplateResult {
  // An undefined value gives an empty cell, so the columns stay in line. A coordinate of 0 still
  // gets its input.
  const cell = (key: string, part: string, value: number | undefined, label: string) =>
    value === undefined
      ? html`<td></td>`
      : html`<td><input class="form-input amount" id="pos_${key}_${part}" inputmode="decimal" value=${value} aria-label=${label}></td>`;
  return html`<div class="setting check-positions"><span><strong>Places</strong>
      <p>Inches from the left edge of the sheet and from the top of the check.</p>
      <button type="button" class="btn btn-small writes" @click=${resetCheckPrintPositions}>Reset places</button></span>
    <table><thead><tr><th></th><th>Left</th><th>Top</th><th>Width</th></tr></thead>
      <tbody>${CHECK_POSITION_FIELDS.map(({ key, label, hasWidth }) => {
        const { x, y, width } = positions[key];
        return html`<tr><th scope="row">${label}</th>${cell(key, 'x', x, `${label}: left`)}${cell(key, 'y', y, `${label}: top`)}
          ${cell(key, 'w', hasWidth ? (width ?? 2.3) : undefined, `${label}: width`)}</tr>`;
      })}</tbody></table></div>`;
}

/**
 * The switch does nothing when flipped; `readFields` reads it on saving. The span `checkSignature`
 * is what `showSignature` redraws, so its id has to stay.
 */
function signatureRows(settings: CheckPrintSettings): TemplateResult {
  return html`${switchRow({
    id: 'checkPrintSignature',
    title: 'Print the signature',
    isOn: settings.print_signature,
    onChange: () => {},
  })}
  <div class="setting"><span><strong>Signature</strong><p>A picture of it, 2 MB at most.</p></span>
    <span class="toolbar"><span class="toolbar" id="checkSignature">${signaturePicture(settings)}</span>
      <label class="btn btn-small writes">Choose a picture<input type="file" class="visually-hidden" accept=${pictureTypes.join()}
        @change=${uploadCheckSignature}></label></span></div>`;
}

/**
 * Puts the picture into the page as a data URL, which needs the stored type beside the base64
 * text. Without a picture there is no Remove button either.
 */
function signaturePicture({ signature_image: image, signature_mime_type: type }: CheckPrintSettings): TemplateResult {
  return image
    ? html`<img class="signature-preview" src="data:${type};base64,${image}" alt="Your signature">
        <button type="button" class="btn btn-small btn-quiet writes" @click=${removeCheckSignature}>Remove</button>`
    : html`<span class="text-muted">None yet</span>`;
}
