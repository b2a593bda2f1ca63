// Reads a receipt's text without the language model. It guesses, so people look at the result before it becomes anything.
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import { nothingExtracted, type ReceiptExtraction } from '../../common/receipts/receipts.ts';

const money = String.raw`(\d[\d,]*\.\d{2})(?!\d)`;
const day = String.raw`(\d{1,2})[/-](\d{1,2})[/-](\d{2,4})`;
const amountAfter = (word: string) => new RegExp(String.raw`${word}[:\s]*(?:\$\s*)?${money}`, 'i');

const noVendor = /total|tax|date|invoice/i;
const paymentMethods: [RegExp, string][] = [
  [/visa|mastercard|amex|credit\s*card/i, 'Credit Card'],
  [/debit/i, 'Debit Card'],
  [/cash/i, 'Cash'],
  [/check/i, 'Check'],
];

export function extractReceiptDataRules(text: string, _receiptType?: string): ReceiptExtraction {
  const vendor = findVendor(text);
  const amount = findTotal(text);
  return {
    ...nothingExtracted(),
    vendor,
    amount,
    date: readDay(new RegExp(day).exec(text)),
    due_date: readDay(new RegExp(String.raw`due\s*(?:date)?[:\s]*${day}`, 'i').exec(text)),
    tax_amount: readMoney(amountAfter('tax').exec(text)),
    invoice_number: /invoice\s*#?\s*:?\s*([a-z\d-]+)/i.exec(text)?.[1] ?? null,
    payment_method: paymentMethods.find(([words]) => words.test(text))?.[1] ?? null,
    description: `${vendor ?? 'Unknown vendor'} - $${amount || '?'}`,
    confidence: 0.4,
  };
}

/** The shop's name stands above everything else. */
function findVendor(text: string): string | null {
  const lines = text.split(/\r?\n/).map((line) => line.trim());
  const isName = (line: string) => line.length >= 3 && line.length < 60 && !/^\d/.test(line) && !noVendor.test(line);
  return lines.filter(Boolean).slice(0, 5).find(isName) ?? null;
}

/** Only a text with dollar signs has amounts of which one can be sure. */
function findTotal(text: string): number | null {
  const dollars = [...text.matchAll(new RegExp(String.raw`\$\s*${money}`, 'g'))].map((found) => readMoney(found) ?? 0);
  if (dollars.length === 0) return null;
  return (
    readMoney(amountAfter('(?<!sub[\\s-]*)total').exec(text)) ??
    dollars.reduce((most, amount) => Math.max(most, amount), 0)
  );
}

function readMoney(found: RegExpExecArray | null): number | null {
  const cents = found ? toCents(found[1]!.replaceAll(',', '')) : null;
  return cents === null ? null : centsToNumber(cents);
}

/** As it is printed, month first. Whether the calendar has such a day is for whoever stores it to find out. */
function readDay(found: RegExpExecArray | null): string | null {
  if (!found) return null;
  const [month, date, year] = found.slice(1) as [string, string, string];
  return `${year.length === 2 ? `20${year}` : year}-${month.padStart(2, '0')}-${date.padStart(2, '0')}`;
}
