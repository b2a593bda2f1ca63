// Who works out a plan from a newcomer's answers: the maker's cloud service, else the model behind the installation's own key.
// Where neither is there or answers in time, the caller takes a template.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { callCloud, getInstallationConfig } from '../../../frame/server/cloud.ts';
import { askLanguageModel, getAnthropicClient, textOfAnswer } from '../../../frame/server/language-model.ts';
import { answerLabels, type Plan } from '../../common/plan.ts';

/**
 * One minute bounds whichever way is taken. Only one of the two is ever tried for a questionnaire,
 * so the two waits don't add up.
 */
const longestAnalysisMs = 60_000;

export interface Questionnaire {
  answers: Record<string, unknown>;
  business_description?: unknown;
}

/** Null where nobody could say anything of use. */
export async function analyse(questionnaire: Questionnaire): Promise<Plan | null> {
  // The credential alone picks the way. An installation that has one stays with the cloud service
  // even when that fails: the own model is not asked next, and null goes back to the caller.
  if (await hasCredential()) {
    const { answers, business_description } = questionnaire;
    const answer = await callAdminPanelAI('/api/wizard/analyze', { answers, business_description });
    // A failed call arrives here as null and takes the same path: no plan is found in it, so
    // readPlan turns it down.
    return readPlan(fieldsOf(answer).plan);
  }
  return (await getAnthropicClient()) ? askOwnModel(questionnaire) : null;
}

/** An installation whose identity can't be read is none that the service knows. */
export async function hasCredential(): Promise<boolean> {
  const config = await getInstallationConfig().catch(() => null);
  return Boolean(config?.installation_credential);
}

/** Asks one of the service's models. Null for whatever goes wrong; it never rejects. */
export async function callAdminPanelAI(
  endpoint: string,
  body: object,
  timeoutMs = longestAnalysisMs,
): Promise<unknown> {
  try {
    // analyse has looked already, but this function is exported, so it makes sure for itself
    // before anything is sent.
    if (!(await hasCredential())) return null;
    // No retries are asked for, so that timeoutMs stays the limit of the whole wait and not of one
    // attempt among several.
    const answer = await callCloud(endpoint, { method: 'POST', body, timeoutMs, retries: 0 });
    if (answer.ok) return answer.body;
    // An answer with an error status, such as 429, is logged and falls through to the null at the
    // end. It doesn't throw, so the catch below is for calls that got no answer at all.
    console.warn(`${endpoint} answered ${answer.status}:`, fieldsOf(answer.body).error);
  } catch (error) {
    console.warn(`${endpoint} gave no answer:`, (error as Error).message);
  }
  return null;
}

/**
 * The time limit, a failed request and text that isn't JSON all end in the catch as null, so the
 * caller can still take a template.
 */
async function askOwnModel({ answers, business_description }: Questionnaire): Promise<Plan | null> {
  try {
    const answer = await askLanguageModel({
      messages: [{ role: 'user', content: buildWizardPrompt(answers, business_description) }],
      system: '',
      maxTokens: 4000,
      signal: AbortSignal.timeout(longestAnalysisMs),
    });
    // A model that wraps its JSON in other words makes JSON.parse throw, which is logged. JSON
    // that parses but lacks the shape of a plan gives null from readPlan without a warning.
    return readPlan(JSON.parse(textOfAnswer(answer)));
  } catch (error) {
    console.warn('The language model gave no plan:', (error as Error).message);
    return null;
  }
}

const exampleReason = (what: string) => `Brief explanation why ${what} are recommended or not`;
/**
 * Printed into the prompt as the format to follow, so most texts in it describe a value instead of
 * being one. Typed as Plan, it stops compiling when Plan gains a required field, which keeps the
 * prompt in step with the type.
 */
const examplePlan: Plan = {
  workflow: {
    use_invoices: true,
    invoices_reason: exampleReason('invoices'),
    use_bills: true,
    bills_reason: exampleReason('bills'),
    accounting_method: 'cash or accrual',
    method_reason: 'Brief explanation of why this method is recommended',
  },
  suggested_accounts: [
    { name: 'Account Name', number: '4100', type: 'Income', reason: 'Why this account is useful for this business' },
  ],
  tips: [1, 2, 3].map((number) => `Practical tip ${number} for this business type`),
};

export function buildWizardPrompt(answers: Record<string, unknown>, description: unknown): string {
  // The labels decide what the model gets to see: an answer whose key has no label is left out. An
  // empty string, 0 or false reads as "Not specified", just like a missing answer.
  const profile = Object.entries(answerLabels).map(([key, label]) => `- ${label}: ${answers[key] || 'Not specified'}`);
  return [
    'You are an expert accountant helping set up accounting software for a small business.',
    `Based on the following information, provide recommendations for:
1. Whether to use invoices (for Accounts Receivable) and/or bills (for Accounts Payable)
2. Recommended accounting method (cash vs accrual) with reasoning
3. Specific accounts to add (with suggested account numbers following standard conventions: 1000s=Assets, 2000s=Liabilities, 3000s=Equity, 4000s=Income, 5000s=COGS, 6000s=Expenses)
4. Tips specific to this business type`,
    `BUSINESS PROFILE:\n${profile.join('\n')}`,
    `BUSINESS DESCRIPTION FROM USER:\n${description || 'No additional description provided.'}`,
    `Respond ONLY with valid JSON in this exact format (no markdown, no explanation, just the JSON object):
${JSON.stringify(examplePlan, null, 2)}`,
  ].join('\n\n');
}

const isText = (value: unknown): value is string => typeof value === 'string';
const isNamed = (value: unknown) => isText(fieldsOf(value).name);

/** The page draws every part of a plan: one that lacks some is none. */
function readPlan(value: unknown): Plan | null {
  // The default covers only a products_services that is absent. One that is null stays null, and
  // so has its own test below.
  const { workflow, suggested_accounts: accounts, tips, products_services: products = [] } = fieldsOf(value);
  // Empty lists pass, and nothing inside workflow is looked at. For example, { workflow: {}, tips:
  // 'none' } fails at the accounts, which are no array, before its tips are reached.
  const isPlan =
    typeof workflow === 'object' &&
    workflow !== null &&
    Array.isArray(accounts) &&
    accounts.every((account) => isNamed(account) && isText(fieldsOf(account).type)) &&
    Array.isArray(tips) &&
    tips.every(isText) &&
    (products === null || (Array.isArray(products) && products.every(isNamed)));
  // The value goes back as it came, so fields beyond those checked here are also kept and sent to
  // the page.
  return isPlan ? (value as Plan) : null;
}
