// The yearly giving statements of members.
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { html } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import {
  previewFigures,
  previewTable,
  readPreview,
  sendAndTell,
  usualYear,
  yearOptions,
} from '../donors/statement-list.ts';
import { paneHead, readIntoPane } from '../kit/pane.ts';

/**
 * Outlives the pane, so coming back to it shows the year last looked at. Null until the pane is
 * first drawn.
 */
let chosenYear: number | null = null;

/**
 * Draws the statements of one year. A year passed in wins, then the remembered one, then the usual
 * one, and the winner is remembered before reading starts.
 */
export function paneStatements(pane: HTMLElement, year = chosenYear ?? usualYear()): Promise<void> {
  chosenYear = year;
  // A new year draws the whole pane again, because the heading's button is bound to the year it
  // was drawn with. The select yields text, hence Number.
  const choose = (event: Event) => paneStatements(pane, Number((event.target as HTMLSelectElement).value));
  return readIntoPane(
    pane,
    readPreview(year),
    (preview) => html`${paneHead(
      'Year-end giving statements',
      'ch-statements',
      html`<select class="form-select" id="chStYear" aria-label="Year" @change=${choose}>${yearOptions(year)}</select>
        <button type="button" class="btn writes" ?disabled=${preview.summary.donor_count === 0}
          @click=${() => chSendStatements(pane, year)}>${icon('mail')}Email statements</button>`,
    )}
      <p class="vx-hint">Each statement lists every gift with its fund and carries the IRS-required wording "no goods or services were
        provided … other than intangible religious benefits". The EIN and signer come from Company Settings → Company Information.</p>
      ${previewFigures(preview)}${previewTable(preview, 'Member')}`,
  );
}

/**
 * Sends nothing until the user agrees. Afterwards the same pane and year are drawn again, so that
 * the preview reflects what has just gone out.
 */
async function chSendStatements(pane: HTMLElement, year: number): Promise<void> {
  const isAgreed = await confirmDialog({
    title: `Email ${year} statements`,
    message: `Email ${year} statements to every member set to email who hasn't received one yet? Members set to "print" are listed for you to print.`,
    confirmText: 'Email statements',
  });
  if (!isAgreed) return;
  await sendAndTell(year);
  await paneStatements(pane, year);
}
