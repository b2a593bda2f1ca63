// The company list, opening a company, its record, and its life from creation to archiving and back.
import { fieldsOf } from '../../frame/common/field-rules.ts';
import type { CompanyRow } from '../../frame/server/access/callers.ts';
import { isInstallationAdminRequest, memberCompanyIds, requireLocalPerson } from '../../frame/server/access/guards.ts';
import { actorOf } from '../../frame/server/audit.ts';
import { findCompany, getCompaniesByUser } from '../../frame/server/companies.ts';
import { badRequest, forbidden, notFound } from '../../frame/server/refusal.ts';
import { readRequestKey } from '../../frame/server/request-keys.ts';
import { acceptedBody, created, pathId, type Route, readId, type SignedInCall } from '../../frame/server/routes.ts';
import { checkCompanyDetails } from '../common/company-details.ts';
import { userHasCfoCenterAccess } from './cfo-access.ts';
import { archiveCompany, createCompanyWithBooks, listCompanies, restoreCompany, updateCompany } from './companies.ts';
import { requireMembership } from './member-guards.ts';

export const companyRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/companies',
    access: 'signedIn',
    failure: 'Failed to fetch companies',
    handle: async (call) => {
      // A caller bound to one company stays with it, whatever company the request states. Only the
      // id is returned here; whether the caller can work there is answered by
      // `/api/companies/current`.
      const statedId = call.boundCompanyId ?? call.statedCompanyId;
      return {
        companies: (await usableCompanies(call)).map(listEntry),
        currentCompany: statedId === null ? null : { id: statedId },
      };
    },
  },
  {
    method: 'GET',
    path: '/api/companies/all',
    access: 'signedIn',
    failure: 'Failed to fetch companies',
    // Administrators of the installation get every company, others those of their memberships.
    // Archived ones are included, unlike in the list above.
    handle: async (call) => ({
      companies: await listCompanies(await memberCompanyIds(call), isInstallationAdminRequest(call)),
    }),
  },
  {
    method: 'GET',
    path: '/api/companies/current',
    access: 'signedIn',
    failure: 'Failed to fetch current company info',
    handle: async (call) => {
      const companyId = call.boundCompanyId ?? call.statedCompanyId;
      // A company that is archived or not the caller's gives null here and no error, so a page can
      // ask before it knows whether its company is still usable.
      const company = companyId === null ? undefined : await usableCompany(call, companyId);
      return { currentCompany: company ? await openedCompany(call, company) : null };
    },
  },
  {
    method: 'POST',
    path: '/api/companies/open',
    access: 'signedIn',
    failure: 'Failed to switch company',
    handle: async (call) => {
      const { companyId } = fieldsOf(call.body);
      if (!companyId) throw badRequest('Company ID is required');
      const company = await usableCompany(call, readId(companyId));
      // Archived, foreign and nonexistent companies get the same answer, so it doesn't reveal
      // which ids exist. An id read as null matches nothing and ends here too.
      if (!company) {
        console.log(`User ${call.user.id} may not open company ${companyId}`);
        throw forbidden('Access denied to this company');
      }
      console.log(`${call.user.username} opened ${company.name} (company ${company.id})`);
      // The handler itself stores no choice. Other handlers take the company from their own call,
      // bound or stated.
      return { message: 'Successfully switched to company', company: await openedCompany(call, company) };
    },
  },
  {
    method: 'POST',
    path: '/api/companies/create',
    access: 'signedIn',
    failure: 'Failed to create company',
    handle: async (call) => {
      requireLocalPerson(call);
      // Takes out what is not a detail of the company, so that the rest passes the same check as
      // an update. `name` comes last to win over a `name` in the body, and a missing `companyName`
      // becomes an empty one, which is refused.
      const { companyName, createDefaultAccounts, request_key, ...others } = fieldsOf(call.body);
      const details = acceptedBody(checkCompanyDetails({ ...others, name: companyName ?? '' }));
      // Only a literal false declines the default accounts; a missing value or the text 'false'
      // gets them. The request key covers the whole body, so a retry must repeat it unchanged to
      // get the first company back.
      const company = await createCompanyWithBooks(
        { ...details, name: String(details.name) },
        createDefaultAccounts !== false,
        actorOf(call),
        readRequestKey({ request_key, content: call.body }),
      );
      return created({ success: true, companyId: company.id, companyName: company.name });
    },
  },
  {
    method: 'GET',
    path: '/api/companies/:companyId/info',
    failure: 'Failed to fetch company info',
    handle: async (call) => {
      requireMembership(call);
      const company = await findCompany(call.companyId);
      if (!company) throw notFound('Company not found');
      // The role belongs to the caller's membership, not to the record. Everything not named here
      // goes out, so a new secret column has to be added to this line and to the update below.
      const { smtp_password, role_id, role_name, ...record } = company;
      return record;
    },
  },
  {
    method: 'PUT',
    path: '/api/companies/:companyId',
    roles: ['manager'],
    failure: 'Failed to update company',
    handle: async (call) => {
      const details = acceptedBody(checkCompanyDetails(call.body));
      // An empty update would not be harmless: `storeDetails` would still raise the data version,
      // and the log would get an entry that names no field.
      if (Object.keys(details).length === 0) throw badRequest('No valid fields to update');
      const { smtp_password, ...company } = await updateCompany(call.companyId, details, actorOf(call));
      return { success: true, message: 'Company updated successfully', company };
    },
  },
  {
    method: 'PUT',
    path: '/api/companies/:companyId/archive',
    access: 'companyAdmin',
    failure: 'Failed to deactivate company',
    handle: async (call) => {
      const { force } = fieldsOf(call.body);
      // Without `force: true`, and so also without a body, other members' live sessions lead to a
      // 409 that lists them.
      const company = await archiveCompany(
        pathId(call, 'Company not found', 'companyId'),
        force === true,
        actorOf(call),
      );
      // The updated row carries all columns, the mail password among them. `listEntry` picks the
      // few that may leave.
      return { success: true, message: 'Company deactivated successfully', company: listEntry(company) };
    },
  },
  // The administration screen sends PUT, the dialog for people without an active company POST.
  ...(['PUT', 'POST'] as const).map(
    (method): Route => ({
      method,
      path: '/api/companies/:companyId/unarchive',
      access: 'companyAdmin',
      failure: 'Failed to reactivate company',
      // Restoring an active company succeeds as well, since the update looks only for the id. The
      // listeners run again and the log gets another entry.
      handle: async (call) => {
        const company = await restoreCompany(pathId(call, 'Company not found', 'companyId'), actorOf(call));
        return { success: true, message: 'Company activated successfully', company: listEntry(company) };
      },
    }),
  ),
];

/** What the caller may work in: the active companies of their memberships, or the one they are bound to. */
async function usableCompanies(call: SignedInCall): Promise<CompanyRow[]> {
  // A bound caller gets one company or none: if it is archived or gone, the list is empty, and
  // opening it fails like opening a foreign one.
  if (call.boundCompanyId === null) return getCompaniesByUser(call.user.id);
  const company = await findCompany(call.boundCompanyId);
  return company?.is_active ? [company] : [];
}

async function usableCompany(call: SignedInCall, companyId: number | null): Promise<CompanyRow | undefined> {
  // Searching the caller's own list is the permission check itself. Looking the company up by id
  // instead would open any company to anybody signed in.
  return (await usableCompanies(call)).find((company) => company.id === companyId);
}

/** Pages of different age read the name and the creation time under different names. */
function listEntry(company: CompanyRow) {
  // A row fresh from archiving or restoring has no role with it, so `role_name` is null there.
  return {
    id: company.id,
    name: company.name,
    companyName: company.name,
    created_at: company.created_at,
    createdAt: company.created_at,
    is_active: company.is_active,
    is_demo: company.is_demo,
    role_name: company.role_name ?? null,
    reporting_standard: company.reporting_standard ?? 'gaap',
    fund_type: company.fund_type ?? null,
  };
}

/** With what the page has to know of the caller there. */
async function openedCompany(call: SignedInCall, company: CompanyRow) {
  // The flag tells the page what holds at this moment. Guarded routes ask again at each call, so a
  // grant withdrawn later takes effect even while the page still shows the old answer.
  const { user, isApiKeyRequest } = call;
  const userRole = company.role_name ?? 'admin';
  return {
    ...profile(company),
    cfo_center_access: await userHasCfoCenterAccess({ user, isApiKeyRequest, company, userRole }),
  };
}

/**
 * Names each field, so new columns stay inside until they are added here. Missing texts become
 * empty for the page's forms, and a company created without a year end, stored as null, shows
 * '12-31'. The three invoice defaults pass through as they are, so an unset income account stays
 * recognizable.
 */
function profile(company: CompanyRow) {
  return {
    ...listEntry(company),
    company_name: company.name,
    address: company.address ?? '',
    city: company.city ?? '',
    state: company.state ?? '',
    zip: company.zip ?? '',
    phone: company.phone ?? '',
    email: company.email ?? '',
    website: company.website ?? '',
    tax_id: company.tax_id ?? '',
    fiscal_year_end: company.fiscal_year_end ?? '12-31',
    accounting_method: company.accounting_method ?? 'accrual',
    allow_draft_invoices: company.allow_draft_invoices,
    default_invoice_status: company.default_invoice_status,
    default_income_account_id: company.default_income_account_id,
  };
}
