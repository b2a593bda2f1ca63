// What a beginner comes to do, in the words in which they would say it.
import type { IconName } from '../../../frame/browser/icons.ts';

export interface Tile {
  icon: IconName;
  title: string;
  text: string;
  /** Sent to the assistant as it is. */
  ask?: string;
  /** Begins the sentence that the user finishes; `hint` says how. */
  starter?: string;
  hint?: string;
  /** The published function that opens the same thing to fill in by hand. */
  form: string;
  formText: string;
  writes?: true;
}

export const TILES: readonly Tile[] = [
  {
    icon: 'deposit',
    title: 'I got paid',
    text: 'Money from a customer',
    starter: 'I got paid ',
    hint: 'How much, and by whom? For example: I got paid 900 by Harbour Hotel',
    form: 'openBankPaymentModal',
    formText: 'Receive payment',
    writes: true,
  },
  {
    icon: 'cash',
    title: 'I spent money',
    text: 'A purchase or a fee',
    starter: 'I spent ',
    hint: 'How much, where, and what for? For example: I spent 84.50 at the tile market for material',
    form: 'openSpentMoneyModal',
    formText: 'Enter expense',
    writes: true,
  },
  {
    icon: 'invoice',
    title: 'I did some work',
    text: 'Write an invoice for it',
    starter: 'Write an invoice to ',
    hint: 'To whom, for what, and how much? For example: Write an invoice to Harbour Hotel for tiling, 900',
    form: 'openFinalInvoiceModal',
    formText: 'New invoice',
    writes: true,
  },
  {
    icon: 'tag',
    title: 'I sold something',
    text: 'Paid on the spot',
    starter: 'I sold ',
    hint: 'What, to whom, and for how much? For example: I sold two bags of grout to Ann for 38, paid in cash',
    form: 'openSalesReceiptModal',
    formText: 'New receipt',
    writes: true,
  },
  {
    icon: 'bill',
    title: 'I got a bill',
    text: 'Something to pay later',
    starter: 'I got a bill from ',
    hint: 'From whom, how much, and due when? For example: I got a bill from City Power, 120, due on Friday',
    form: 'openNewBillModal',
    formText: 'Enter bill',
    writes: true,
  },
  {
    icon: 'place',
    title: 'I drove for work',
    text: 'Miles lower your taxes',
    starter: 'I drove ',
    hint: 'How far, and where to? For example: I drove 24 miles to Harbour Hotel',
    form: 'openMileageModal',
    formText: 'Enter trip',
    writes: true,
  },
  {
    icon: 'clock',
    title: 'Who owes me?',
    text: 'And for how long already',
    ask: 'Who owes me money, and since when?',
    form: 'generateARAgingWithPayments',
    formText: 'Open the list',
  },
  {
    icon: 'trend',
    title: 'How am I doing?',
    text: 'Income and costs',
    ask: 'How is my business doing this month?',
    form: 'generateIncomeStatement',
    formText: 'Open the report',
  },
];

/** Where people go who know what they look for. */
export const furtherViews = ['invoices', 'customers', 'bills', 'vendors', 'transactions', 'matching', 'reports'];
