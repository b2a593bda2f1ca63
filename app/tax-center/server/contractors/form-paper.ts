// Form 1099-NEC on paper: Copy B for the recipient and Copy C for the payer's own records, as substitutes of the official
// form. Copy A is only filed electronically. The recipient's address stands where a window envelope shows it.
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { maskOf } from '../../../frame/server/identity-numbers.ts';
import { PdfPaper } from '../../../frame/server/pdf.ts';
import { copies, type FormCopy, necForm, recipientInstructions } from '../../common/nec-form.ts';
import type { FormPayer, StoredForm } from './forms.ts';

/** The form's columns: payer and recipient, the boxes, and whose copy it is. */
const [left, boxes, right, end] = [50, 300, 440, 562];
/** Its rows: the payer, both numbers, the recipient, the account with the state's boxes. */
const [top, numbersTop, recipientTop, accountTop, bottom] = [36, 112, 137, 232, 282];
const inset = 5;
const ruleColor = '#666666';
const labelStyle = { size: 7, color: '#333333' };
const textStyle = { size: 10 };

interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
  label: string;
  value?: string;
}

/**
 * The form's own payer is null until it is submitted, so the caller decides which payer counts and
 * passes it here. The instructions must be drawn before addPage: they belong under Copy B, from
 * 282 + 42 = 324 down.
 */
export function drawFormCopies(form: StoredForm, payer: FormPayer): Promise<Buffer> {
  const pdf = new PdfPaper({ title: `1099-NEC ${form.tax_year} ${form.recipient.vendor_name}` });
  drawCopy(pdf, 'B', form, payer);
  drawInstructions(pdf, bottom + 42);
  pdf.addPage();
  drawCopy(pdf, 'C', form, payer);
  return pdf.finish();
}

function drawCopy(pdf: PdfPaper, copy: FormCopy, form: StoredForm, payer: FormPayer): void {
  const { recipient } = form;
  const half = (boxes - left) / 2;
  const amount = formatMoney(toCents(form.nonemployee_compensation) ?? 0);
  const boxWidth = right - boxes;
  const third = (end - boxes) / 3;
  // Boxes that touch must agree in their edges, and nothing checks it. Boxes 1 to 4 are 30 + 40 +
  // 25 + 25 = 120 high, just what lies between numbersTop (112) and accountTop (232), so a new
  // height for one moves the offsets of those below it. The names and addresses have no value here
  // because drawParty writes them, and the last box is bare because drawCopyName fills it.
  const parts: Box[] = [
    {
      ...{ x: left, y: top, width: boxes - left, height: numbersTop - top },
      label: "PAYER'S name, address and telephone no.",
    },
    { x: left, y: numbersTop, width: half, height: 25, label: "PAYER'S TIN", value: payer.payer_tin ?? '' },
    {
      ...{ x: left + half, y: numbersTop, width: half, height: 25 },
      label: "RECIPIENT'S TIN",
      value: recipient.tin ? maskOf(recipient.tin) : '',
    },
    {
      ...{ x: left, y: recipientTop, width: boxes - left, height: accountTop - recipientTop },
      label: "RECIPIENT'S name and address",
    },
    {
      x: left,
      y: accountTop,
      width: boxes - left,
      height: bottom - accountTop,
      label: 'Account number (see instructions)',
    },
    { x: boxes, y: numbersTop, width: boxWidth, height: 30, label: '1  Nonemployee compensation', value: amount },
    {
      ...{ x: boxes, y: numbersTop + 30, width: boxWidth, height: 40 },
      label: '2  Payer made direct sales totaling $5,000 or more of consumer products to recipient for resale',
    },
    { x: boxes, y: numbersTop + 70, width: boxWidth, height: 25, label: '3  Excess golden parachute payments' },
    { x: boxes, y: numbersTop + 95, width: boxWidth, height: 25, label: '4  Federal income tax withheld' },
    { x: boxes, y: accountTop, width: third, height: bottom - accountTop, label: '5  State tax withheld' },
    { x: boxes + third, y: accountTop, width: third, height: bottom - accountTop, label: "6  State/Payer's state no." },
    { x: boxes + 2 * third, y: accountTop, width: third, height: bottom - accountTop, label: '7  State income' },
    { x: right, y: numbersTop, width: end - right, height: accountTop - numbersTop, label: '' },
  ];
  for (const part of parts) drawBox(pdf, part);
  // To be ticked by hand, as the books don't know of such sales.
  frame(pdf, right - 14, numbersTop + 57, 8, 8);
  drawHead(pdf, form.tax_year);
  drawCopyName(pdf, copy);
  // The payer's lines start at 36 + 15 = 51, under the label, and may take 112 - 36 - 18 = 58. So
  // they end at 109, short of the rule at 112. The recipient gets 232 - 137 - 20 = 75 in the same
  // way.
  drawParty(pdf, top + 15, payerLines(payer), numbersTop - top - 18);
  drawParty(pdf, recipientTop + 15, recipientLines(form), accountTop - recipientTop - 20);
  const foot = { size: 7, color: '#333333' };
  pdf.line(`Form 1099-NEC (${necForm.revision})`, left, bottom + 6, { ...foot, bold: true });
  const keep = copy === 'B' ? '(keep for your records)   ' : '';
  pdf.line(`${keep}${necForm.address}   ${necForm.office}`, end, bottom + 6, { ...foot, align: 'right' });
}

function drawHead(pdf: PdfPaper, taxYear: number): void {
  frame(pdf, boxes, top, end - boxes, numbersTop - top);
  pdf.line(necForm.ombNumber, boxes + inset, top + 7, labelStyle);
  pdf.line('Form 1099-NEC', boxes + inset, top + 20, { size: 14, bold: true });
  pdf.line(`(${necForm.revision})`, boxes + inset, top + 37, labelStyle);
  pdf.line('For calendar year', boxes + inset, top + 54, labelStyle);
  pdf.line(String(taxYear), boxes + 72, top + 51, { size: 12, bold: true });
  pdf.lines(['Nonemployee', 'Compensation'], end - inset, top + 20, { size: 13, bold: true, align: 'right' });
  frame(pdf, end - 75, top + 54, 7, 7);
  pdf.line('CORRECTED', end - inset, top + 55, { size: 7, align: 'right' });
}

function drawCopyName(pdf: PdfPaper, copy: FormCopy): void {
  const { reader, notice } = copies[copy];
  const x = end - inset;
  pdf.line(`Copy ${copy}`, x, numbersTop + 7, { size: 12, bold: true, align: 'right' });
  pdf.line(reader, x, numbersTop + 22, { size: 10, bold: true, align: 'right' });
  // Wrapped in the style in which it is drawn, as the breaks depend on the size. The column leaves
  // 562 - 440 - 10 = 112.
  const lines = pdf.wrap(notice, end - right - 2 * inset, labelStyle);
  pdf.lines(lines, x, numbersTop + 38, { ...labelStyle, align: 'right' });
}

function drawBox(pdf: PdfPaper, { x, y, width, height, label, value }: Box): void {
  frame(pdf, x, y, width, height);
  // A height of 40 is how box 2 is known, the only one that has it: its label leaves 12 free for
  // the square to tick. The label may run from 305 to 423, and the square starts at 440 - 14 =
  // 426. If box 2 gets another height, this test has to change with it.
  pdf.lines(pdf.wrap(label, width - 2 * inset - (height === 40 ? 12 : 0), labelStyle), x + inset, y + 4, labelStyle);
  if (value) pdf.line(value, x + inset, y + height - 11, textStyle);
}

/**
 * Rules start on the edge itself, so neighbours draw a common edge in the same place and it
 * doesn't get thicker. The lower rule is longer by its own thickness, which closes the lower right
 * corner.
 */
function frame(pdf: PdfPaper, x: number, y: number, width: number, height: number): void {
  const rule = 0.5;
  pdf.fill(x, y, width, rule, ruleColor);
  pdf.fill(x, y + height, width + rule, rule, ruleColor);
  pdf.fill(x, y, rule, height, ruleColor);
  pdf.fill(x + width, y, rule, height, ruleColor);
}

/** Where the window of an envelope begins. */
const addressLeft = 72;

/** Long names wrap, and all lines get smaller until they fit. */
function drawParty(pdf: PdfPaper, y: number, texts: readonly string[], height: number): void {
  const width = boxes - addressLeft - inset;
  // Wraps anew at each size, since smaller type also breaks less often. Six payer lines that don't
  // wrap need 72 at size 10, 61.2 at 8.5 and 57.6 at 8, the first to fit into 58. At size 5 the
  // loop ends in any case, and the lines are drawn even if they are too high.
  for (let size = 10; ; size -= 0.5) {
    const lines = texts.flatMap((text) => pdf.wrap(text, width, { size }));
    const pitch = size * 1.2;
    if (lines.length * pitch > height && size > 5) continue;
    pdf.lines(lines, addressLeft, y, { size, pitch });
    return;
  }
}

const filled = (lines: readonly (string | null | undefined)[]): string[] => lines.filter((line) => !!line) as string[];

/**
 * Gives 'Austin, TX 78701', or 'TX 78701' without a city. With all three missing it is empty, and
 * the `filled` around it drops the line.
 */
const placeLine = (city: string | null, state: string | null, zip: string | null): string =>
  `${filled([city, state]).join(', ')} ${zip ?? ''}`.trim();

function payerLines(payer: FormPayer): string[] {
  return filled([
    payer.payer_name,
    payer.payer_name_line2,
    payer.payer_address1,
    payer.payer_address2,
    placeLine(payer.payer_city, payer.payer_state, payer.payer_zip),
    payer.payer_phone,
  ]);
}

function recipientLines({ recipient }: StoredForm): string[] {
  const { vendor_name, company_name, address, city, state, zip } = recipient;
  return filled([vendor_name, company_name, address, placeLine(city, state, zip)]);
}

function drawInstructions(pdf: PdfPaper, start: number): void {
  const style = { size: 8.5 };
  const pitch = 10.5;
  pdf.line('Instructions for Recipient', left, start, { size: 12, bold: true });
  let y = start + 20;
  for (const [heading, text] of recipientInstructions) {
    // The heading is bold and the text goes on behind it: blanks keep its room.
    const room = heading ? pdf.widthOf(`${heading} `, { ...style, bold: true }) : 0;
    // Rounded up, so that the text never starts over the heading: a room of 50 with blanks of 2.4
    // takes 21 of them, which is 50.4. Without a heading there are none.
    const blanks = '\u00a0'.repeat(Math.ceil(room / pdf.widthOf('\u00a0', style)));
    const lines = pdf.wrap(`${blanks}${text}`, end - left, style);
    pdf.line(heading, left, y, { ...style, bold: true });
    // The next paragraph starts from what `lines` returns, so its place follows from how many
    // lines this one took.
    y = pdf.lines(lines, left, y, { ...style, pitch }) + 4;
  }
}
