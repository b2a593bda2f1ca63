// The ways in which customers pay, as forms offer them.
import { type Content, html } from '../../../frame/browser/draw.ts';

const paymentMethods = [
  'Check',
  'Cash',
  'ACH',
  'Wire Transfer',
  'Credit Card',
  'Debit Card',
  'PayPal',
  'Zelle',
  'Other',
];

export function methodOptions(): Content {
  return paymentMethods.map((method) => html`<option>${method}</option>`);
}

const referenceHints: Record<string, string> = {
  Check: 'Check Number',
  'Credit Card': 'Last 4 digits',
  'Debit Card': 'Last 4 digits',
  Zelle: 'Transaction ID',
  'Wire Transfer': 'Wire Reference',
};

/** What people keep of a payment of this kind. */
export function referenceHint(method: string): string {
  return referenceHints[method] ?? 'Reference Number';
}
