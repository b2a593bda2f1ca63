// Budgets are open to all members, their comparison with the books to whom the CFO center is.
import { forCfoCenter } from '../../../admin/server/cfo-access.ts';
import { readDate } from '../../../frame/common/body-columns.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { database } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { type CompanyCall, created, pathId, type Route } from '../../../frame/server/routes.ts';
import { readBudgetAgainstActual } from './budget-against-actual.ts';
import { saveBudgetLines } from './budget-lines.ts';
import { computeBudgetVariance } from './budget-variance.ts';
import { postBudget, readBudgetaryJournal } from './budgetary-ledger.ts';
import {
  changeBudget,
  createBudget,
  deleteBudget,
  findOwnBudget,
  listBudgets,
  missingBudget,
  readBudget,
} from './budgets.ts';
import { listVarianceComments, saveVarianceComment } from './variance-comments.ts';

/**
 * Connects the budget addresses to the functions that do the work. The handlers take the company
 * or author from the call and the id from the path, pass them on, and at most wrap the result.
 * Reading, changing and posting budgets stand directly in the list, while the comparison with
 * actuals and its comments pass through `forCfoCenter` before they are spread into it. The rules
 * on amounts and periods are kept by the functions called, except for the days of the comment
 * list, which are checked here.
 */
const budgetId = (call: CompanyCall) => pathId(call, missingBudget);

/** A thousand accounts with an amount for each of 24 months. */
const allLines = 8 * 1024 * 1024;

export const budgetRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/budgets',
    failure: 'Failed to fetch budgets',
    handle: ({ companyId }) => listBudgets(companyId),
  },
  {
    method: 'GET',
    path: '/api/budgets/:id',
    failure: 'Failed to fetch budget',
    // The company comes from the call and never from the path, so an id alone doesn't decide what
    // is read.
    handle: (call) => readBudget(call.companyId, budgetId(call)),
  },
  {
    method: 'POST',
    path: '/api/budgets',
    failure: 'Failed to create budget',
    handle: async (call) => created(await createBudget(authorOf(call), call.body)),
  },
  {
    method: 'PUT',
    path: '/api/budgets/:id',
    failure: 'Failed to update budget',
    handle: (call) => changeBudget(authorOf(call), budgetId(call), call.body),
  },
  {
    method: 'DELETE',
    path: '/api/budgets/:id',
    failure: 'Failed to delete budget',
    handle: async (call) => {
      // Awaited before the answer is made, so a refusal or a failed deletion can't be reported as
      // a success.
      await deleteBudget(authorOf(call), budgetId(call));
      return { success: true };
    },
  },
  {
    method: 'POST',
    path: '/api/budgets/:id/lines',
    bodyLimit: allLines,
    failure: 'Failed to save budget lines',
    // Only this route sets a body limit of its own, since it receives every line of a budget at
    // once.
    handle: (call) => saveBudgetLines(authorOf(call), budgetId(call), call.body),
  },
  {
    method: 'GET',
    path: '/api/budgets/:id/variance',
    failure: 'Failed to generate variance report',
    // The budget is looked up within the company first, because the computation takes a whole
    // budget and not an id. No days are passed, so the span is left to `computeBudgetVariance`,
    // unlike on the route for the CFO center.
    handle: async (call) =>
      computeBudgetVariance(await findOwnBudget(database, call.companyId, budgetId(call)), call.companyId),
  },
  {
    method: 'POST',
    path: '/api/budgets/:id/post-to-gl',
    failure: 'Failed to post budget to GL',
    // The fields of the posting stand beside `success` in the answer, not below a key of their
    // own.
    handle: async (call) => ({ success: true, ...(await postBudget(authorOf(call), budgetId(call))) }),
  },
  {
    method: 'GET',
    path: '/api/budgets/:id/budgetary-journal',
    failure: 'Failed to fetch budgetary journal',
    // The list is put below a key, so that the answer is an object.
    handle: async (call) => ({ entries: await readBudgetaryJournal(call.companyId, budgetId(call)) }),
  },
  ...forCfoCenter([
    {
      method: 'GET',
      path: '/api/cfo/budget-vs-actual',
      failure: 'Failed to generate budget vs actual',
      // The query goes on as it came; the budget and the days in it are checked by the function
      // called.
      handle: ({ companyId, query }) => readBudgetAgainstActual(companyId, query),
    },
    {
      method: 'GET',
      path: '/api/cfo/variance-comments',
      failure: 'Failed to load variance comments',
      handle: async ({ companyId, query: { periodStart, periodEnd } }) => {
        // Read before the check, so that a day that was left out and one that can't be read end up
        // alike, as no usable date.
        const [from, to] = [readDate(periodStart), readDate(periodEnd)];
        // Both days or neither. A single day, or one that can't be read, is refused, so that a
        // mistyped date doesn't quietly widen the list to all comments.
        if ((periodStart || periodEnd) && !(from && to))
          throw badRequest('periodStart and periodEnd must both be YYYY-MM-DD dates');
        // Without days the filter is null, which asks for the comments without limiting them to a
        // span.
        return { comments: await listVarianceComments(companyId, from && to ? { from, to } : null) };
      },
    },
    {
      method: 'PUT',
      path: '/api/cfo/variance-comments',
      failure: 'Could not save the comment',
      // The author is taken from the call, so whoever is named in the body has no bearing on who
      // is passed as the writer.
      handle: async (call) => ({ comment: await saveVarianceComment(authorOf(call), call.body) }),
    },
  ]),
];
