// Which accounts a company uses for what its services report.
import { fieldsOf } from '../../frame/common/field-rules.ts';
import { badRequest, notFound, Refusal } from '../../frame/server/refusal.ts';
import type { CompanyCall, Route } from '../../frame/server/routes.ts';
import { findOrCreateAccount } from '../../ledger/server/accounts/posting-accounts.ts';
import { journalTransaction } from '../../ledger/server/journal/balances.ts';
import { CLEARING_ACCOUNT_NAMES, type MappingForm } from '../common/integrations.ts';
import { mappingModuleFor } from './connectors.ts';
import { byPeople } from './integration-routes.ts';
import { loadChart, type MappingField, type MappingModule } from './mapping/mapping-module.ts';

/**
 * Spread into the two routes that write. The one that reads names no roles of its own.
 */
const maps = {
  roles: ['manager', 'accountant'],
  roleRefusal: 'Only an administrator, a manager or an accountant can change the account mapping.',
};

export const mappingRoutes: Route[] = [
  {
    method: 'POST',
    path: '/api/integrations/:slug/clearing-account',
    ...maps,
    failure: 'Could not create the clearing account. Please try again.',
    handle: createClearingAccount,
  },
  {
    method: 'GET',
    path: '/api/integrations/:slug/mapping',
    failure: 'Failed to load account mapping',
    handle: readMapping,
  },
  {
    method: 'PUT',
    path: '/api/integrations/:slug/mapping',
    ...maps,
    failure: 'Failed to save account mapping',
    handle: byPeople('change account mapping', saveMapping),
  },
];

/**
 * Reading and saving both start here, so a slug without a mapping module ends in a 404 before any
 * query runs.
 */
function requireMapping(slug: string): MappingModule {
  const module = mappingModuleFor(slug);
  if (!module) throw notFound('This integration has no account mapping.');
  return module;
}

async function createClearingAccount({ companyId, params }: CompanyCall) {
  const slug = params.slug!;
  // The slug comes from the address, and a plain lookup would also find inherited members:
  // 'constructor' would give a function instead of a name.
  const name = Object.hasOwn(CLEARING_ACCOUNT_NAMES, slug) ? CLEARING_ACCOUNT_NAMES[slug]! : null;
  if (!name) throw badRequest('This integration does not use a clearing account.');
  return journalTransaction(async (client) => {
    // This has to run before the account is found or created, since afterwards there would be
    // nothing left to tell a new one from an old one. Only an active account of that name counts
    // as known.
    const known = await client.query('SELECT FROM accounts WHERE company_id = $1 AND account_name = $2 AND is_active', [
      companyId,
      name,
    ]);
    const id = await findOrCreateAccount(client, companyId, { name, type: 'Other Current Asset', number: 1150 });
    const { rows } = await client.query(
      'SELECT id, account_number, account_name, account_type FROM accounts WHERE id = $1',
      [id],
    );
    return { account: rows[0], created: known.rowCount === 0 };
  });
}

async function readMapping({ companyId, params }: CompanyCall): Promise<MappingForm> {
  const module = requireMapping(params.slug!);
  const saved = await module.getMapping(companyId);
  // Answers saved earlier shape both the suggestions and which fields are required; before the
  // first save they are empty.
  const options = saved?.options ?? {};
  // Modules without dynamic fields leave this undefined. Where reading them fails, the form still
  // opens with its fixed fields, and the log says why.
  const more = await module.dynamicFields?.(companyId).catch((error: Error) => {
    console.warn(`Fields of ${module.slug} could not be read: ${error.message}`);
    return [];
  });
  // `mapping` stays null until somebody saves, and `suggested` travels beside it, so a proposal is
  // never mistaken for a choice.
  return {
    mapping: saved?.account_mapping ?? null,
    suggested: await module.suggestMapping(companyId, options),
    options,
    questions: module.QUESTIONS,
    updated_at: saved?.updated_at.toISOString() ?? null,
    fields: [...describeMappingFields(module, options), ...(more ?? [])],
    accounts: (await loadChart(companyId)).map(({ id, account_number, account_name, account_type }) => {
      // Leaves out the trust flag and the system type, which the chart also loads.
      return { id, account_number, account_name, account_type };
    }),
    hint: module.hint ?? null,
  };
}

function describeMappingFields(module: MappingModule, options: Record<string, unknown>): MappingField[] {
  // Which fields are required can change with the answers, so this is worked out anew for each
  // form.
  const required = module.requiredFields(options);
  return Object.entries(module.fieldTypes).map(([field, allowed_types]) => {
    return { field, label: module.fieldLabels[field] ?? field, required: required.includes(field), allowed_types };
  });
}

async function saveMapping(call: CompanyCall) {
  const module = requireMapping(call.params.slug!);
  const body = fieldsOf(call.body);
  // Nesting comes before validation, because the module looks fields up by their plain names and
  // would not find 'method_accounts.cod' under `method_accounts`.
  const [mapping, options] = [nestDottedKeys(fieldsOf(body.mapping)), fieldsOf(body.options)];
  const { valid, errors, warnings } = await module.validateMapping(call.companyId, mapping, options);
  // An invalid mapping has at least one error, so the first can serve as the message while the
  // full list goes along for the page.
  if (!valid) throw new Refusal(400, errors[0]!, { errors, warnings });
  // Saving also puts events that were refused over the mapping back to pending. Warnings don't
  // stop it; they are returned with the success.
  await module.saveMapping(call.companyId, mapping, options, call.localUserId);
  return { success: true, warnings };
}

/** Pages send the entries of a nested field side by side: 'method_accounts.cod'. What follows the first dot is one name. */
function nestDottedKeys(flat: Record<string, unknown>): Record<string, unknown> {
  const nested: Record<string, unknown> = {};
  for (const [key, value] of Object.entries(flat)) {
    const dot = key.indexOf('.');
    // Covers both no dot (-1) and a leading dot (0), where there would be no field name in front;
    // such keys stay as they are.
    if (dot < 1) {
      nested[key] = value;
      continue;
    }
    const head = key.slice(0, dot);
    // Copies what earlier keys gathered and adds one more: 'method_accounts.cod': 5 and then
    // 'method_accounts.a.b': 6 give { method_accounts: { cod: 5, 'a.b': 6 } }. The own-key check
    // keeps a head such as 'constructor' from picking up an inherited member.
    nested[head] = { ...fieldsOf(Object.hasOwn(nested, head) ? nested[head] : {}), [key.slice(dot + 1)]: value };
  }
  return nested;
}
