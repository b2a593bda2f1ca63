// Each company of the demo has a story: what it has done until today.
import type { DemoTemplate, StoryKind } from '../templates/template.ts';
import { bringBankLines, proveStatements } from './bank.ts';
import { tellYear } from './business-year.ts';
import { leaveLooseEnds } from './loose-ends.ts';
import { creditVendors, memorize, order, writeEstimates } from './papers.ts';
import { type Cast, introduce } from './people-and-things.ts';
import { borrowAndInsure, buyAssets, plan } from './planning.ts';
import { countGoods } from './stock.ts';
import { openTeller, type Teller, type Telling } from './teller.ts';
import {
  build,
  careForChildren,
  openFunds,
  practiceLaw,
  raiseMoney,
  sellAndLetHomes,
  sellTravel,
  worship,
} from './trades.ts';
import { agreeOnService, askForMoney, drive, keepHours } from './work.ts';

/** What a kind of company has that others don't. */
const beside: Readonly<Record<StoryKind, (teller: Teller, cast: Cast) => Promise<void>>> = {
  // The record demands an entry for each StoryKind, so a kind with nothing of its own needs an
  // empty function, and a new kind doesn't compile until it has an entry.
  business: async () => {},
  nonprofit: raiseMoney,
  // The funds of a government are opened in tellStory, before any books are told.
  government: async () => {},
  church: worship,
  law: practiceLaw,
  travel: sellTravel,
  'real estate': sellAndLetHomes,
  preschool: careForChildren,
  construction: build,
};

/** Answers which further companies the story has made. */
export async function tellStory(telling: Telling, companyId: number, template: DemoTemplate): Promise<number[]> {
  const teller = await openTeller(telling, companyId, template);
  const funds = await openFunds(teller);
  // The funds go through the same steps as the main company, one company after another.
  for (const company of [teller, ...funds]) await tellBooks(company);
  return funds.map((fund) => fund.companyId);
}

/**
 * The cast comes first, because most later steps take it. The steps also share the teller's one
 * sequence of chance: adding, removing or moving a step that draws from it changes the amounts in
 * those after it. The count of goods needs the warehouses that stockUp opens.
 */
async function tellBooks(teller: Teller): Promise<void> {
  const cast = await introduce(teller);
  await buyAssets(teller);
  await tellYear(teller, cast);
  await borrowAndInsure(teller);
  await beside[teller.template.kind](teller, cast);
  await proveStatements(teller);
  await writeEstimates(teller, cast);
  await order(teller, cast);
  await creditVendors(teller, cast);
  await memorize(teller, cast);
  await keepHours(teller, cast);
  await drive(teller, cast);
  await askForMoney(teller, cast);
  await agreeOnService(teller, cast);
  await leaveLooseEnds(teller, cast);
  await countGoods(teller, cast);
  await plan(teller);
  await bringBankLines(teller);
}
