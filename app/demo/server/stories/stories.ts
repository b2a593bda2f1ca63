// Each company of the demo has a story: what it has done until today.
import type { DemoTemplate } from '../templates/template.ts';
import { bringBankLines, proveStatements } from './bank.ts';
import { tellYear } from './business-year.ts';
import { creditVendors, memorize, order, writeEstimates } from './papers.ts';
import { type Cast, introduce } from './people-and-things.ts';
import { borrowAndInsure, buyAssets, plan } from './planning.ts';
import { openTeller, type Teller, type Telling } from './teller.ts';
import { agreeOnService, askForMoney, drive, keepHours } from './work.ts';

/** Answers which further companies the story has made. */
export async function tellStory(telling: Telling, companyId: number, template: DemoTemplate): Promise<number[]> {
  const teller = await openTeller(telling, companyId, template);
  await tellBusiness(teller, await introduce(teller));
  return [];
}

async function tellBusiness(teller: Teller, cast: Cast): Promise<void> {
  await buyAssets(teller);
  await tellYear(teller, cast);
  await borrowAndInsure(teller);
  await proveStatements(teller);
  await writeEstimates(teller, cast);
  await order(teller, cast);
  await creditVendors(teller, cast);
  await memorize(teller, cast);
  await keepHours(teller, cast);
  await drive(teller, cast);
  await askForMoney(teller, cast);
  await agreeOnService(teller, cast);
  await plan(teller);
  await bringBankLines(teller);
}
