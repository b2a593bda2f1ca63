// All kinds of faults, in the order in which people read them.
import type { RepairKind } from './kind.ts';
import { accountBalances } from './kinds/account-balances.ts';
import { allowance } from './kinds/allowance.ts';
import { duplicates } from './kinds/duplicates.ts';
import { gatewayRefunds } from './kinds/gateway-refunds.ts';
import { invoiceBalances } from './kinds/invoice-balances.ts';
import { invoiceEntries } from './kinds/invoice-entries.ts';
import { olderPayments } from './kinds/older-payments.ts';
import { orphans } from './kinds/orphans.ts';
import { salesTaxIncome } from './kinds/sales-tax-income.ts';
import { templatesOverNothing, templatesWithoutEntry } from './kinds/template-invoices.ts';
import { unbalanced } from './kinds/unbalanced.ts';
import { unbookedPayments } from './kinds/unbooked-payments.ts';

/**
 * The cast drops each kind's own row type, so the compiler no longer notices when a row from one
 * kind's `find` is given to another's `describe` or `plan`. Callers must keep row and kind
 * together, as applyRepairs does by handing one kind all the way through. A new kind has to be
 * entered here to be in this list.
 */
export const repairKinds = [
  salesTaxIncome,
  allowance,
  invoiceEntries,
  templatesWithoutEntry,
  templatesOverNothing,
  unbalanced,
  orphans,
  duplicates,
  gatewayRefunds,
  unbookedPayments,
  invoiceBalances,
  olderPayments,
  accountBalances,
] as unknown as readonly RepairKind[];
