// How long a large company takes on its way into a file and out of it, beside others; and what that costs everybody else.
import type { CompanySession } from '../testing/session.ts';
import { measureLargeBooks } from './backup.ts';

export function run(): Promise<void> {
  return measureLargeBooks(async ({ owner, company, measure }) => {
    const backup = ({ companyId }: CompanySession) => `/api/companies/${companyId}/backup`;
    const { result } = await measure('Export', 20, () => company.post(`${backup(company)}/export`), true);
    const copy = await owner.createCompany();
    const file = { filePath: result.file_path, overwriteExisting: true };
    await measure('Import', 60, () => copy.post(`${backup(copy)}/import`, file));
    await measure('Import in place of books', 60, () => copy.post(`${backup(copy)}/import`, file));
  });
}
