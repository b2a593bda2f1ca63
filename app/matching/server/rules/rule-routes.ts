/*
 * Binds the HTTP endpoints for matching rules and suggested rules to the functions that do the
 * work. Each entry joins a method and path to a failure text and a handler, which takes the
 * company from the call, passes on an id where the path has one, and puts the result into the
 * shape of the answer. The handlers keep no state and run no SQL of their own.
 */
import { authorOf } from '../../../frame/server/audit.ts';
import { type CompanyCall, created, pathId, type Route, readId } from '../../../frame/server/routes.ts';
import { applyRules } from './apply-rules.ts';
import { changeRule, createRule, deleteRule, listRules, replaceRule, testRule } from './rules.ts';
import { approveSuggestion, dismissSuggestion, findNewRules, listSuggestedRules } from './suggested-rules.ts';

/**
 * Uses the same message as requireRule and deleteRule, so callers read one text for a rule that
 * can't be found.
 */
const ruleId = (call: CompanyCall) => pathId(call, 'Rule not found');

export const ruleRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/matching-rules',
    failure: 'Failed to load matching rules',
    handle: ({ companyId }) => listRules(companyId),
  },
  {
    method: 'POST',
    path: '/api/matching-rules',
    failure: 'Failed to create matching rule',
    handle: async ({ companyId, localUserId, body }) =>
      created({ success: true, rule: await createRule(companyId, localUserId, body) }),
  },
  {
    method: 'PUT',
    path: '/api/matching-rules/:id',
    failure: 'Failed to update matching rule',
    // PUT goes to replaceRule, which empties the party, memo and filter that the body leaves out;
    // PATCH below touches only what the body names.
    handle: async (call) => ({ success: true, rule: await replaceRule(call.companyId, ruleId(call), call.body) }),
  },
  {
    method: 'PATCH',
    path: '/api/matching-rules/:id',
    failure: 'Failed to update matching rule',
    handle: async (call) => ({ success: true, rule: await changeRule(call.companyId, ruleId(call), call.body) }),
  },
  {
    method: 'DELETE',
    path: '/api/matching-rules/:id',
    failure: 'Failed to delete matching rule',
    handle: async (call) => {
      await deleteRule(call.companyId, ruleId(call));
      // Echoes the id as the path spelled it, not the number that ruleId made of it.
      return { success: true, deleted_id: call.params.id };
    },
  },
  {
    method: 'POST',
    path: '/api/matching-rules/:id/test',
    writes: 'viewersToo',
    failure: 'Failed to test rule',
    handle: (call) => testRule(call.companyId, ruleId(call)),
  },
  {
    method: 'POST',
    path: '/api/matching-rules/apply',
    failure: 'Failed to apply rules',
    handle: async (call) => {
      const { matched, accepted } = await applyRules(authorOf(call));
      // Only the numbers go out, not the lines themselves.
      return { rules_applied: matched.length, auto_confirmed: accepted.length };
    },
  },
  {
    method: 'GET',
    path: '/api/suggested-rules',
    failure: 'Failed to get suggested rules',
    handle: async ({ companyId }) => ({ success: true, suggestions: await listSuggestedRules(companyId) }),
  },
  {
    method: 'POST',
    path: '/api/suggested-rules/analyze',
    failure: 'Failed to analyze patterns',
    handle: async ({ companyId }) => {
      const suggestionsGenerated = await findNewRules(companyId);
      // Spreading `false` adds nothing, so `message` is there only when the count is 0.
      return { suggestionsGenerated, ...(suggestionsGenerated === 0 && { message: 'No new patterns detected' }) };
    },
  },
  {
    method: 'POST',
    path: '/api/suggested-rules/:id/approve',
    failure: 'Failed to approve suggestion',
    handle: async (call) => {
      const id = pathId(call, 'Suggestion not found');
      // Approving twice gives the same id and message, because the second call finds the rule of
      // the first.
      const ruleId = await approveSuggestion(call.companyId, call.localUserId, id);
      return { success: true, ruleId, message: 'Rule created successfully' };
    },
  },
  {
    method: 'POST',
    path: '/api/suggested-rules/:id/dismiss',
    failure: 'Failed to dismiss suggestion',
    handle: async ({ companyId, params }) => {
      await dismissSuggestion(companyId, readId(params.id));
      return { success: true, message: 'Suggestion dismissed' };
    },
  },
];
