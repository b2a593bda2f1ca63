// The user's deactivated companies, offered to be brought back where no active one is left.
import { html, type TemplateResult } from '../draw.ts';
import { showNotice } from '../notice.ts';
import { RequestError, request } from '../request.ts';

export interface KnownCompany {
  id: number;
  name: string;
  is_active: boolean;
  /** The primary administrator's list also has the companies of others. */
  is_member: boolean;
}

export async function findDeactivatedCompanies(): Promise<KnownCompany[]> {
  const { companies } = await request<{ companies: KnownCompany[] }>('GET', '/api/companies/all');
  return companies.filter((company) => company.is_member && !company.is_active);
}

export function deactivatedRows(
  companies: readonly KnownCompany[],
  reactivate: (companyId: number) => unknown,
): TemplateResult[] {
  return companies.map(
    ({ id, name }) => html`<div class="company-inactive">
      <div><strong>${name}</strong><div class="text-muted text-small">Deactivated</div></div>
      <button type="button" class="btn" @click=${() => reactivate(id)}>Reactivate</button>
    </div>`,
  );
}

/** Answers the company's name, or null after telling why it stays deactivated. */
export async function reactivateCompany(companyId: number): Promise<string | null> {
  try {
    const { company } = await request('POST', `/api/companies/${companyId}/unarchive`);
    showNotice('Company reactivated successfully!', 'success');
    return company?.name ?? 'Company';
  } catch (error) {
    const prefix = error instanceof RequestError ? 'Failed to reactivate: ' : 'Error reactivating company: ';
    showNotice(`${prefix}${(error as Error).message || 'Unknown error'}`, 'error');
    return null;
  }
}
