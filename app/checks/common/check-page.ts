// The page that prints checks. The stock brings everything that is the same on each check; here the rest is put into its
// places, from the company's settings and what the checks say. Every screen that prints checks does it through this page.
import { Markup, markup } from '../../frame/common/markup.ts';
import { formatMoney, toCents } from '../../frame/common/money.ts';
import { amountLine, numberToWords } from './amount-words.ts';
import { paystubStyles } from './paystub.ts';
import {
  type CheckField,
  type CheckPosition,
  type CheckPrintSettings,
  checkTop,
  DEFAULT_CHECK_POSITIONS,
  layoutTops,
  sheet,
  slotTop,
} from './print-settings.ts';
import type { PrintedCheck, StubLine } from './printed-check.ts';

/** Which of three slots of the first sheet the first check goes to. */
export type StartSlot = 0 | 1 | 2;

const stubLinesAtMost = 12;

/** A complete document with a sheet for each check, or for three of them. */
export function checkDocument(
  settings: CheckPrintSettings,
  checks: readonly PrintedCheck[],
  startSlot: StartSlot = 0,
): string {
  const number = checks.length === 1 && checks[0]!.checkNumber;
  return printDocument(settings, `Print Check${number ? ` #${number}` : ''}`, checkSheets(settings, checks, startSlot));
}

export function printDocument(settings: CheckPrintSettings, title: string, sheets: readonly Markup[]): string {
  return markup`<!doctype html>
<html lang="en"><head><meta charset="utf-8"><title>${title}</title><style>${pageStyles(settings)}</style></head>
<body>${sheets.map((content) => markup`<div class="check-page">${content}</div>`)}</body></html>`.text;
}

function checkSheets(
  settings: CheckPrintSettings,
  checks: readonly PrintedCheck[],
  startSlot: StartSlot,
): readonly Markup[] {
  if (settings.checks_per_page !== 3) {
    const top = checkTop(settings);
    const hasStubs = settings.print_voucher_stubs && settings.check_layout === 'top';
    return checks.map((check) => markup`${checkFace(settings, check, top)}${hasStubs && stubs(check)}`);
  }
  const placed = checks.map((check, index) => ({ check, place: startSlot + index }));
  return Map.groupBy(placed, ({ place }) => Math.floor(place / 3))
    .values()
    .map(
      (onSheet) =>
        markup`${onSheet.map(({ check, place }) => checkFace(settings, check, slotTop(settings, place % 3)))}`,
    )
    .toArray();
}

/** What is printed on one check that begins that many inches below the top of the sheet. */
export function checkFace(settings: CheckPrintSettings, check: PrintedCheck, top: number): Markup {
  const { positions } = settings;
  const field = (name: CheckField, text: string) =>
    text &&
    markup`<div class="field" style="${placeOf(positions[name], top)}${fitted(settings, name, text)}">${text}</div>`;
  const signature = signatureOf(settings);
  return markup`${field('date', dateOf(check.date))}
${field('payee', check.payee ?? '')}
${field('payee_address', settings.print_payee_address ? mailingBlock(check) : '')}
${field('amount_numeric', formatMoney(toCents(check.amount) ?? 0, settings.show_dollar_sign ? '$' : ''))}
${field('amount_words', amountLine(settings, numberToWords(check.amount)))}
${field('memo', check.memo ?? '')}
${
  signature &&
  markup`<img class="field" src="${signature}" alt="" style="${placeOf(positions.signature, top)}; width: ${
    positions.signature.width ?? DEFAULT_CHECK_POSITIONS.signature.width
  }in">`
}`;
}

/** The name leads the address: the payee's line sits too high to show through the window of an envelope. */
function mailingBlock({ payee, payeeAddress }: PrintedCheck): string {
  const [name, address] = [payee?.trim() ?? '', payeeAddress?.trim() ?? ''];
  if (!address) return '';
  const isNamed = address.split('\n', 1)[0]!.trim().toLowerCase() === name.toLowerCase();
  return name && !isNamed ? `${name}\n${address}` : address;
}

/** '5/6/2026', as checks are dated. */
function dateOf(date: string | null): string {
  const [year, month, day] = (date ?? '').split('-').map(Number);
  return year && month && day ? `${month}/${day}/${year}` : '';
}

function placeOf({ x, y }: CheckPosition, top: number): string {
  return `left: ${x}in; top: ${(top + y).toFixed(3)}in`;
}

/** Letters of the check's font are that wide, as a part of their size. */
const letterWidth = 0.6;
const rightEdge = sheet.width - 0.2;
/** Inches between the tops of two fields that stand beside each other. A signature is higher than a line. */
const besideAmount = 0.2;
const besideSignature = 0.6;

/** A text that would leave the sheet, or run into the amount or signature beside it, is written in smaller letters. */
function fitted({ positions, font_size }: CheckPrintSettings, name: CheckField, text: string): string {
  const { x, y } = positions[name];
  const endBefore = (neighbour: CheckPosition, height: number) =>
    neighbour.x > x && Math.abs(neighbour.y - y) < height ? neighbour.x - 0.1 : rightEdge;
  const end = Math.min(
    endBefore(positions.amount_numeric, besideAmount),
    endBefore(positions.signature, besideSignature),
  );
  const room = end - x;
  const letters = Math.max(...text.split('\n').map((line) => line.length));
  const size = (room * 72) / (letters * letterWidth);
  return size > 0 && size < font_size ? `; font-size: ${size.toFixed(1)}pt` : '';
}

function signatureOf(settings: CheckPrintSettings): string | null {
  const { print_signature: isPrinted, signature_image: image, signature_mime_type: type } = settings;
  return isPrinted && image ? `data:${type};base64,${image}` : null;
}

/** Two of the same: one goes with the check, the other stays on file. */
function stubs(check: PrintedCheck): Markup[] {
  const content = check.stub ?? distribution(check);
  return [layoutTops.middle, layoutTops.bottom].map(
    (top) => markup`<div class="check-stub" style="top: ${top + 0.3}in">${content}</div>`,
  );
}

function distribution(check: PrintedCheck): Markup {
  const { splitLines = [], stubMemo = check.memo } = check;
  const isLong = splitLines.length > stubLinesAtMost;
  const shown = isLong ? splitLines.slice(0, stubLinesAtMost - 1) : splitLines;
  const others = splitLines.slice(shown.length);
  const row = (name: string, memo: string, cents: number) =>
    markup`<tr><td>${name}</td><td>${memo}</td><td class="amount">${formatMoney(cents, '')}</td></tr>`;
  const centsOf = (lines: readonly StubLine[]) => lines.reduce((sum, line) => sum + (toCents(line.amount) ?? 0), 0);
  return markup`<div class="check-stub-head"><b>${check.payee}</b><span>${dateOf(check.date)}</span><span>${
    check.checkNumber && `Check ${check.checkNumber}`
  }</span></div>
<table>${shown.map((line) => row(line.accountName, line.memo ?? '', centsOf([line])))}
${isLong && row(`${others.length} more`, '', centsOf(others))}
<tr class="total"><td>${stubMemo}</td><td></td><td class="amount">${formatMoney(toCents(check.amount) ?? 0)}</td></tr></table>`;
}

function pageStyles({ font_size }: CheckPrintSettings): Markup {
  return new Markup(`@page { size: 8.5in 11in; margin: 0; }
body { margin: 0; font: ${font_size}pt/1 "Courier New", Courier, monospace; color: #000; print-color-adjust: exact; }
.check-page { position: relative; width: 8.5in; height: 11in; overflow: hidden; break-after: page; }
.check-page:last-child { break-after: auto; }
.field { position: absolute; white-space: pre; line-height: 1.15; margin-top: -0.075em; }
img.field { margin: 0; }
.check-stub { position: absolute; left: 0.5in; width: 7.5in; height: 3in; overflow: hidden; font: 9pt/1.3 Helvetica, Arial, sans-serif; }
.check-stub-head { display: flex; gap: 0.4in; margin-bottom: 0.08in; }
.check-stub-head b { flex: 1; }
.check-stub table { width: 100%; border-collapse: collapse; table-layout: fixed; }
.check-stub td { padding: 0.01in 0.1in 0.01in 0; overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
.check-stub .amount { width: 1.2in; padding-right: 0; text-align: right; }
.check-stub .total td { border-top: 0.5pt solid #000; font-weight: bold; }
${paystubStyles}`);
}
