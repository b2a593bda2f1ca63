// A page to hold against the check stock: every field with a sample in its place, and a frame that shows how far it reaches.
import { markup } from '../../../frame/common/markup.ts';
import { checkFace, printDocument } from '../../common/check-page.ts';
import { type CheckPrintSettings, checkTop, slotTop } from '../../common/print-settings.ts';
import type { PrintedCheck } from '../../common/printed-check.ts';

const sample: PrintedCheck = {
  date: '2027-12-31',
  payee: 'Payee of the check',
  payeeAddress: '1234 Main Street, Suite 500\nSpringfield, IL 62701',
  amount: 1234.56,
  memo: 'Memo',
};

export function alignmentPage(settings: CheckPrintSettings): string {
  const hasThree = settings.checks_per_page === 3;
  const tops = hasThree ? [0, 1, 2].map((slot) => slotTop(settings, slot)) : [checkTop(settings)];
  const height = hasThree ? settings.slot_height : 3.5;
  const faces = tops.map(
    (
      top,
    ) => markup`<div style="position: absolute; left: 0.1in; top: ${top}in; width: 8.3in; height: ${height}in; box-sizing: border-box; border: 0.5pt dashed #999"></div>
${checkFace({ ...settings, print_payee_address: true }, sample, top)}`,
  );
  return printDocument(settings, 'Check Alignment Test', [markup`${faces}`]);
}
