// The setup assistant: answers about a business become a plan for its books, and each plan is kept.
import { fieldsOf, textOrNull } from '../../../frame/common/field-rules.ts';
import { callCloud } from '../../../frame/server/cloud.ts';
import { query } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import type { CompanyCall, Route, SignedInCall } from '../../../frame/server/routes.ts';
import type { Plan } from '../../common/plan.ts';
import { analyse, hasCredential, type Questionnaire } from './analysis.ts';
import { readTemplates } from './templates.ts';

/**
 * Used both as the route's failure text and for the refusal when there is no template, so the page
 * sees one wording for either.
 */
const noPlan = 'Failed to generate recommendations';

/**
 * The answers are checked before anything is asked or stored, so a refused request costs no
 * analysis and leaves no submission. The plan is stored before it is returned: if the insert
 * fails, the request fails too.
 */
async function answerPlan(call: CompanyCall) {
  const { answers, business_description } = call.body ?? {};
  // An array is also of type "object", so it needs its own test: ['retail'] is refused.
  if (typeof answers !== 'object' || answers === null || Array.isArray(answers))
    throw badRequest('Answers object is required', { success: false });
  const questionnaire = { answers, business_description };
  const analysed = await analyse(questionnaire);
  const recommendations = analysed ?? (await planFromTemplate(answers.business_type));
  await keepSubmission(call, questionnaire, recommendations);
  return { success: true, recommendations, source: analysed ? 'ai' : 'template' };
}

/** The first template whose slug or name has the kind of business in it, else the first of all. */
async function planFromTemplate(businessType: unknown): Promise<Plan> {
  // Without a usable text the key is empty, and since each slug contains the empty string, the
  // first template matches. A kind that no slug or name contains, such as 'submarines', ends at
  // the first template by way of the fallback.
  const key = (textOrNull(businessType) ?? '').toLowerCase();
  const templates = await readTemplates();
  const chosen =
    templates.find(({ slug, name }) => slug.includes(key) || name.toLowerCase().includes(key)) ?? templates[0];
  // Reached only when there are no templates at all.
  if (!chosen) throw new Refusal(500, noPlan, { success: false });
  return {
    workflow: chosen.workflow,
    suggested_accounts: chosen.accounts,
    tips: chosen.tips ?? [],
    products_services: chosen.products_services ?? [],
    source: 'template',
    template_used: chosen.name,
  };
}

/**
 * A description that isn't text is stored as null, though the analysis was given it as it came.
 * accounts_added is left empty here.
 */
async function keepSubmission(
  { companyId, localUserId }: CompanyCall,
  { answers, business_description: description }: Questionnaire,
  plan: Plan,
): Promise<void> {
  await query(
    `INSERT INTO accounting_flow_wizard_submissions (company_id, user_id, answers, business_description, recommendations)
     VALUES ($1, $2, $3, $4, $5)`,
    [companyId, localUserId, answers, textOrNull(description), plan],
  );
}

async function readHistory({ companyId }: CompanyCall) {
  // Two submissions may bear the same time; the id then puts the later one first, so the order is
  // stable.
  const { rows } = await query(
    `SELECT id, answers, business_description, recommendations, accounts_added, created_at
     FROM accounting_flow_wizard_submissions WHERE company_id = $1 ORDER BY created_at DESC, id DESC LIMIT 10`,
    [companyId],
  );
  return { success: true, submissions: rows };
}

/**
 * Having no credential, no answer or an answer that isn't JSON all look the same to the page:
 * success, with no plan.
 */
async function readSavedPlan() {
  const none = { success: true, plan: null };
  if (!(await hasCredential())) return none;
  const answer = await callCloud('/api/wizard/plan', { retries: 0 }).catch(() => null);
  // The service's status is not consulted, so a 403 with a JSON object as its body is handed on as
  // that body.
  return answer && isJson(answer.content) ? answer.body : none;
}

/**
 * Unlike the reading of a saved plan, each failure here is a refusal, since the user must learn
 * that nothing was confirmed. The credential is tested first: an unregistered installation gets
 * that message even when plan_id is missing.
 */
async function acceptPlan({ body }: SignedInCall) {
  const { plan_id } = fieldsOf(body);
  if (!(await hasCredential()))
    throw badRequest('This installation is not registered with the cloud service.', { success: false });
  if (!plan_id) throw badRequest('Say which plan is accepted (plan_id).', { success: false });
  // The const assertion keeps the method as the literal 'POST'; without it the type would widen to
  // string.
  const call = { method: 'POST', body: { plan_id }, retries: 0 } as const;
  const answer = await callCloud('/api/wizard/plan/accept', call).catch(() => null);
  if (!answer || !isJson(answer.content)) throw new Refusal(500, 'Failed to accept plan', { success: false });
  return answer.body;
}

/**
 * Objects and arrays count, and so does a bare null, whose type is also "object". A lone number or
 * string doesn't, and an empty body makes the parser throw, which gives false.
 */
function isJson(content: Buffer): boolean {
  try {
    return typeof JSON.parse(content.toString()) === 'object';
  } catch {
    return false;
  }
}

/**
 * The first two handlers work on a company's submissions and need its id. The two that talk to the
 * cloud service use no company, so being signed in is enough for them.
 */
export const setupRoutes: Route[] = [
  { method: 'POST', path: '/api/accounting-flow-wizard', failure: noPlan, handle: answerPlan },
  {
    method: 'GET',
    path: '/api/accounting-flow-wizard/history',
    failure: 'Failed to fetch wizard history',
    handle: readHistory,
  },
  { method: 'GET', path: '/api/accounting-flow-wizard/saved-plan', access: 'signedIn', handle: readSavedPlan },
  { method: 'POST', path: '/api/accounting-flow-wizard/accept-plan', access: 'signedIn', handle: acceptPlan },
];
