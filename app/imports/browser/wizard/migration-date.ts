// The day on which the opening balances stand. The page keeps it until the second phase is done, the server for good.
import { field } from '../../../frame/browser/form.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { RequestError, request } from '../../../frame/browser/request.ts';
import { isCalendarDate } from '../../../frame/common/dates.ts';
import { qbImportState } from './import-state.ts';

const written = new Intl.DateTimeFormat('en-US', { dateStyle: 'long', timeZone: 'UTC' });

/** 'May 6, 2026' */
export const longDate = (date: string): string => written.format(Date.parse(date));

/** Whoever types a year passes the years 0002 and 0020. */
const isPlausible = (date: string): boolean => isCalendarDate(date) && date >= '1970-01-01';

export function handlePhase2DateChange(): void {
  const { value } = field('p2MigrationDate');
  if (isPlausible(value)) qbImportState.phase2Data.migrationDate = value;
  document.getElementById('p2DateDisplay')!.textContent = isPlausible(value) ? longDate(value) : 'migration date';
}

/** A later visit goes on with the date of an earlier one. */
export async function loadMigrationDateFromDatabase(): Promise<void> {
  try {
    const answer = await request<{ migrationDate: string | null }>('GET', '/api/qb-import/migration-date');
    if (answer.migrationDate) qbImportState.phase2Data.migrationDate = answer.migrationDate;
  } catch (error) {
    console.warn('The migration date could not be read:', error);
  }
  const date = qbImportState.phase2Data.migrationDate;
  if (!date) return;
  field('p3MigrationDateInput').value = date;
  showDate(date);
}

/** True when there is another date than before. */
export async function updatePhase3MigrationDate(): Promise<boolean> {
  const migrationDate = field('p3MigrationDateInput').value;
  if (!isPlausible(migrationDate) || migrationDate === qbImportState.phase2Data.migrationDate) return false;
  qbImportState.phase2Data.migrationDate = migrationDate;
  showDate(migrationDate);
  try {
    await request('PUT', '/api/qb-import/migration-date', { migrationDate });
    showNotice(`Migration date updated to ${longDate(migrationDate)}`, 'success');
  } catch (error) {
    const { message } = error as Error;
    const reason = error instanceof RequestError ? `- ${message}` : `(save failed: ${message})`;
    showNotice(`Date updated locally ${reason}`, 'warning');
  }
  return true;
}

function showDate(date: string): void {
  document.getElementById('p3DateDisplay')!.textContent = longDate(date);
}
