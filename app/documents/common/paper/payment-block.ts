// "Other Ways to Pay": the company's details for customers who pay by Zelle, by check or by bank transfer, as e-mails,
// PDFs and printed pages carry them.
import { type Markup, markup } from '../../../frame/common/markup.ts';

export const paymentBlockFields = [
  'zelle_recipient_name',
  'zelle_email',
  'zelle_phone',
  'check_payable_to',
  'check_mailing_address',
  'ach_bank_name',
  'ach_routing_number',
  'ach_account_number_last4',
  'ach_instructions',
  'custom_instructions',
] as const;

export type PaymentBlock = { show_on_invoices?: unknown } & Partial<
  Record<(typeof paymentBlockFields)[number], string | null>
>;

export interface WayToPay {
  title: 'Zelle' | 'Check' | 'ACH / Wire Transfer' | 'Other';
  /** A line without a label is free text and may have line breaks. */
  lines: { label?: string; text: string }[];
}

export function isInvoicePaymentBlockRenderable(block: PaymentBlock | null | undefined): boolean {
  return block?.show_on_invoices === true && paymentBlockFields.some((field) => Boolean(block[field]));
}

/** The ways that the company offers; none while the block is switched off. `dots` stand for the digits of an account. */
export function waysToPay(block: PaymentBlock | null | undefined, dots = '...'): WayToPay[] {
  if (!block || !isInvoicePaymentBlockRenderable(block)) return [];
  const account = block.ach_account_number_last4;
  const ways: [WayToPay['title'], [label: string, text: string | null | undefined][]][] = [
    [
      'Zelle',
      [
        ['Name:', block.zelle_recipient_name],
        ['Email:', block.zelle_email],
        ['Phone:', block.zelle_phone],
      ],
    ],
    [
      'Check',
      [
        ['Make payable to:', block.check_payable_to],
        ['Mail to:', block.check_mailing_address],
      ],
    ],
    [
      'ACH / Wire Transfer',
      [
        ['Bank:', block.ach_bank_name],
        ['Routing #:', block.ach_routing_number],
        ['Account #:', account && `${dots}${account}`],
        ['', block.ach_instructions],
      ],
    ],
    ['Other', [['', block.custom_instructions]]],
  ];
  return ways.flatMap(([title, fields]) => {
    const lines = fields.flatMap(([label, text]) => (text ? [label ? { label, text } : { text }] : []));
    return lines.length > 0 ? [{ title, lines }] : [];
  });
}

const mailHeadings: Record<WayToPay['title'], [heading: string, color: string]> = {
  Zelle: ['💜 Zelle', '#5b21b6'],
  Check: ['✉\uFE0F Check', '#075985'],
  'ACH / Wire Transfer': ['🏦 ACH / Wire Transfer', '#166534'],
  Other: ['📝 Other', '#92400e'],
};

/** The box for the body of an e-mail; the empty text when there is nothing to show. */
export function renderInvoicePaymentBlockHtml(block: PaymentBlock | null | undefined): string {
  const ways = waysToPay(block, '…');
  if (ways.length === 0) return '';
  return markup`<div style="margin:24px 0;padding:16px 20px;background:#f5f3ff;border:1px solid #ddd6fe;border-radius:8px;font-size:13px">
<div style="font-size:15px;font-weight:bold;color:#5b21b6">Other Ways to Pay</div>${ways.map(mailSection)}</div>`.text;
}

function mailSection({ title, lines }: WayToPay): Markup {
  const [heading, color] = mailHeadings[title];
  return markup`
<div style="margin-top:12px"><div style="font-weight:bold;color:${color}">${heading}</div>${lines.map(mailLine)}</div>`;
}

function mailLine({ label, text }: WayToPay['lines'][number]): Markup {
  if (!label) return markup`<p style="margin:4px 0 0;white-space:pre-line">${text}</p>`;
  if (label === 'Mail to:')
    return markup`<div><strong>${label}</strong><br><span style="white-space:pre-line">${text}</span></div>`;
  return markup`<div><strong>${label}</strong> ${text}</div>`;
}
