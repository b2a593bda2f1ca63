// Every area, in the order in which its tables are created: a table stands before those that refer to it.
import { area as admin } from './admin/server/entry.ts';
import { area as assistant } from './assistant/server/entry.ts';
import { area as automation } from './automation/server/entry.ts';
import { area as backup } from './backup/server/entry.ts';
import { area as banking } from './banking/server/entry.ts';
import { area as cfo } from './cfo/server/entry.ts';
import { area as checks } from './checks/server/entry.ts';
import { area as close } from './close/server/entry.ts';
import { area as connectors } from './connectors/server/entry.ts';
import { area as consolidation } from './consolidation/server/entry.ts';
import { area as construction } from './construction/server/entry.ts';
import { area as demo } from './demo/server/entry.ts';
import { area as documents } from './documents/server/entry.ts';
import { area as firmPortal } from './firm-portal/server/entry.ts';
import type { Area } from './frame/server/area.ts';
import { area as frame } from './frame/server/entry.ts';
import { area as imports } from './imports/server/entry.ts';
import { area as inventory } from './inventory/server/entry.ts';
import { area as law } from './law/server/entry.ts';
import { area as ledger } from './ledger/server/entry.ts';
import { area as matching } from './matching/server/entry.ts';
import { area as nonprofit } from './nonprofit/server/entry.ts';
import { area as onboarding } from './onboarding/server/entry.ts';
import { area as parties } from './parties/server/entry.ts';
import { area as paymentRequests } from './payment-requests/server/entry.ts';
import { area as payroll } from './payroll/server/entry.ts';
import { area as portal } from './portal/server/entry.ts';
import { area as practice } from './practice/server/entry.ts';
import { area as preschool } from './preschool/server/entry.ts';
import { area as purchases } from './purchases/server/entry.ts';
import { area as realEstate } from './realestate/server/entry.ts';
import { area as receivables } from './receivables/server/entry.ts';
import { area as reconciliation } from './reconciliation/server/entry.ts';
import { area as repair } from './repair/server/entry.ts';
import { area as reports } from './reports/server/entry.ts';
import { area as sales } from './sales/server/entry.ts';
import { area as support } from './support/server/entry.ts';
import { area as tax } from './tax/server/entry.ts';
import { area as taxCenter } from './tax-center/server/entry.ts';
import { area as time } from './time/server/entry.ts';
import { area as travel } from './travel/server/entry.ts';

/**
 * The position in this list carries meaning, unlike that of the alphabetical imports above.
 * `areas.test.ts` holds the same order against the modules: an area may import from itself and
 * from those before it, so sales may use ledger, but ledger may not use sales. A new area
 * therefore goes behind each one that it imports from or whose tables it refers to, and ahead of
 * those that build on it. The test looks areas up by folder, so an area's `name` has to equal the
 * name of its folder for the rule to reach it.
 */
export const areas: Area[] = [
  frame,
  admin,
  ledger,
  parties,
  inventory,
  tax,
  checks,
  documents,
  sales,
  receivables,
  purchases,
  banking,
  matching,
  reconciliation,
  reports,
  repair,
  taxCenter,
  consolidation,
  payroll,
  backup,
  automation,
  cfo,
  assistant,
  time,
  paymentRequests,
  imports,
  nonprofit,
  law,
  travel,
  construction,
  realEstate,
  preschool,
  support,
  practice,
  onboarding,
  // Last, since first passes run one after the other: those of shops may take minutes, and packs wait for a language model.
  connectors,
  // Its jobs run every few minutes anyway.
  portal,
  firmPortal,
  close,
  demo,
];
