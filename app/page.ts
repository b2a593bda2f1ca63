// The main page: the frame, and what every area offers there.
import { entry as admin } from './admin/browser/entry.ts';
import { entry as assistant } from './assistant/browser/entry.ts';
import { entries as automation } from './automation/browser/entry.ts';
import { entry as backup } from './backup/browser/entry.ts';
import { entries as banking } from './banking/browser/entry.ts';
import { entry as cfo } from './cfo/browser/entry.ts';
import { entries as checks } from './checks/browser/entry.ts';
import { entry as close } from './close/browser/entry.ts';
import { entry as connectors } from './connectors/browser/entry.ts';
import { entry as consolidation } from './consolidation/browser/entry.ts';
import { entry as construction } from './construction/browser/entry.ts';
import { entry as demo } from './demo/browser/entry.ts';
import { entry as documents } from './documents/browser/entry.ts';
import { entry as firmPortal } from './firm-portal/browser/entry.ts';
import { startPage } from './frame/browser/start.ts';
import { entry as imports } from './imports/browser/entry.ts';
import { entry as inventory } from './inventory/browser/entry.ts';
import { entry as law } from './law/browser/entry.ts';
import { entries as ledger } from './ledger/browser/entry.ts';
import { entry as matching } from './matching/browser/entry.ts';
import { entry as nonprofit } from './nonprofit/browser/entry.ts';
import { entry as government } from './nonprofit/browser/government/entry.ts';
import { entry as onboarding } from './onboarding/browser/entry.ts';
import { entry as parties } from './parties/browser/entry.ts';
import { entry as paymentRequests } from './payment-requests/browser/entry.ts';
import { entry as payroll } from './payroll/browser/entry.ts';
import { entry as portal } from './portal/browser/entry.ts';
import { entries as practice } from './practice/browser/entry.ts';
import { entry as preschool } from './preschool/browser/entry.ts';
import { entry as purchases } from './purchases/browser/entry.ts';
import { entry as realEstate } from './realestate/browser/entry.ts';
import { entry as receivables } from './receivables/browser/entry.ts';
import { entry as reconciliation } from './reconciliation/browser/entry.ts';
import { entry as repair } from './repair/browser/entry.ts';
import { entry as reports } from './reports/browser/entry.ts';
import { entries as sales } from './sales/browser/entry.ts';
import { entry as support } from './support/browser/entry.ts';
import { entry as tax } from './tax/browser/entry.ts';
import { entry as taxCenter } from './tax-center/browser/entry.ts';
import { entry as time } from './time/browser/entry.ts';
import { entry as travel } from './travel/browser/entry.ts';

// Starts the page by handing the frame one flat list with what each area offers. An area that
// exports `entry` gives a single item and stands in the list as it is; one that exports `entries`
// gives several and has to be spread, or an array would end up nested among the items. The
// nonprofit folder supplies two separate items, its own and the government one. The modules of all
// areas are evaluated before this call runs, because imports come first. A new area needs both its
// import and its place here, and the list keeps its own order, not the alphabetical one of the
// imports.
startPage([
  admin,
  ...ledger,
  parties,
  inventory,
  tax,
  documents,
  ...sales,
  receivables,
  purchases,
  ...checks,
  ...banking,
  matching,
  reconciliation,
  reports,
  repair,
  taxCenter,
  consolidation,
  payroll,
  ...automation,
  cfo,
  assistant,
  time,
  paymentRequests,
  imports,
  onboarding,
  nonprofit,
  government,
  law,
  travel,
  construction,
  realEstate,
  preschool,
  backup,
  support,
  ...practice,
  portal,
  firmPortal,
  connectors,
  close,
  demo,
]);
