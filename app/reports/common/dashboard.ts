// What the dashboard says of a firm.
import type { AgingBucket } from './open-documents.ts';

export interface Dashboard {
  /** What the bank accounts hold today. */
  totalCash: number;
  /** What customers have paid and no bank has yet. */
  undepositedFunds: number;
  bankAccounts: { id: number; accountName: string; balance: number }[];
  /** The same at the end of each of the last weeks, the oldest first; the last one is today. */
  cashHistory: { date: string; balance: number }[];
  /** Less payments and credits that pay nothing yet, as the balance sheet has it; and so it is with `accountsPayable`. */
  accountsReceivable: number;
  receivablesByAge: Record<AgingBucket, number>;
  accountsPayable: number;
  /** The bills that are due next, late ones first. */
  nextBills: { billId: number; vendorName: string | null; dueDate: string; balanceDue: number }[];
  /** How many others there are, and what they come to. */
  furtherBills: { count: number; balanceDue: number };
  /** The last months, the oldest first; the last one is not over. */
  months: { month: string; revenue: number; expenses: number }[];
  /** The averages of the last three full months. */
  monthlyRevenue: number;
  monthlyBurn: number;
  /** Below 0 where more is spent than earned. */
  netBurn: number;
  /** Months until the cash is used up, 0 when there is none. Null while nothing is lost. */
  runway: number | null;
  hasSaasData: boolean;
  mrr: number;
  arr: number;
  activeSubscriptions: number;
  /** Percent of the subscriptions that ended within the last 30 days. */
  churnRate: number;
}

export interface Insight {
  /** The same for the same finding, so that it can be put away. */
  id: string;
  type: 'alert' | 'warning' | 'success' | 'info';
  /** A name of `icons.ts`. */
  icon: string;
  title: string;
  message: string;
  action?: { view: string; label: string };
}
