// Window envelopes in the settings: their options, and a page with which users check the address in their own envelopes.
import { field } from '../../../frame/browser/form.ts';
import { openPaper, printPage } from '../../../frame/browser/paper.ts';
import { Markup, markup } from '../../../frame/common/markup.ts';
import { getEnvelopeLayoutIn } from '../../common/paper/envelope.ts';
import { envelopeAddressHtml, envelopeFoldMarksHtml, envelopePrintCss } from '../../common/paper/envelope-page.ts';

/**
 * Sample lines long enough to show how a full three-line address sits in the window.
 */
const sampleLines = ['Customer Company Inc.', '1234 Main Street, Suite 500', 'Springfield, IL 62701'];

export function toggleEnvelopeOptions(): void {
  const options = document.getElementById('brandingEnvelopeOptions');
  const choice = field('brandingEnvelopeWindow');
  if (options && choice) options.classList.toggle('hidden', !choice.checked);
}

/** Takes the nudges as they stand in the form, saved or not. */
export async function printEnvelopeAlignmentTest(): Promise<void> {
  // The form is read only once there is a paper to print on; when openPaper answers with nothing,
  // no page is built.
  const paper = openPaper();
  if (paper) await printPage(paper, alignmentPage());
}

function alignmentPage(): string {
  // Fold marks are forced on, whatever the settings say, since the steps on the page tell the user
  // to fold along them.
  const layout = getEnvelopeLayoutIn({
    envelope_offset_x: field('brandingEnvelopeOffsetX')?.value,
    envelope_offset_y: field('brandingEnvelopeOffsetY')?.value,
    envelope_fold_marks: true,
  });
  // Subtracting the place without a nudge, 1 inch from the left and 2.45 from the top, leaves the
  // nudge: a left of 1.25 prints as 0.25. A tiny negative rest such as -0.001 rounds to -0.00 and
  // loses its sign here.
  const [right, down] = [layout.left - 1, layout.top - 2.45].map((inches) =>
    inches.toFixed(2).replace('-0.00', '0.00'),
  );
  // The note starts at 4.3 inches, below the first fold of a sheet 11 inches high (11 / 3 is about
  // 3.67), so it stays off the third with the address.
  const styles = new Markup(`${envelopePrintCss()}
body { font: 11pt/1.4 Helvetica, Arial, sans-serif; }
.env-address { outline: 1px dashed #666; outline-offset: 4px; }
.note { position: absolute; top: 4.3in; left: 0.75in; right: 0.75in; }`);
  const address = envelopeAddressHtml(layout, 'Customer Name', sampleLines);
  return markup`<!doctype html>
<html lang="en"><head><meta charset="utf-8"><title>Envelope Alignment Test</title><style>${styles}</style></head>
<body class="envelope-mode"><div class="env-top" style="height: 11in">${new Markup(envelopeFoldMarksHtml(layout) + address)}
<div class="note"><h2>✉ Window envelope alignment test</h2>
<ol>
<li>Print this page at <b>100% / Actual size</b>, not "Fit to page", with margins "Default" or "None".</li>
<li>Fold it in thirds along the short marks on the left edge, address side out.</li>
<li>Slip it into one of your #10 window envelopes and slide it to each corner.</li>
<li>If the dashed box leaves the window, go back to Invoice Branding and nudge it (right/down are positive, left/up are
negative, in inches), then print the test again.</li>
</ol>
<p>Current nudge: ${right}″ right, ${down}″ down</p></div></div></body></html>`.text;
}
