// The reports that all areas offer. How one is read and drawn is loaded when it opens.
import { allReports, loadModule, type ReportEntry } from '../../frame/browser/entries.ts';
import type { Report, ReportKind } from './kinds/report-kind.ts';

/** Those of one title stand together, wherever they come from. */
export function reportGroups(): [title: string, reports: ReportEntry[]][] {
  const groups = Map.groupBy(allReports(), (group) => group.title);
  return [...groups].map(([title, parts]) => [title, parts.flatMap((part) => part.reports)]);
}

export const findReport = (key: string | undefined): ReportEntry | undefined =>
  allReports()
    .flatMap((group) => group.reports)
    .find((report) => report.key === key);

export async function loadReport(key: string): Promise<Report> {
  const group = allReports().find(({ reports }) => reports.some((report) => report.key === key));
  if (!group) throw new Error(`There is no report ${key}`);
  const { reports } = await loadModule(group.load);
  const kind = (reports as Record<string, ReportKind>)[key];
  if (!kind) throw new Error(`The report ${key} is listed, but its module does not have it`);
  return { ...findReport(key)!, ...kind };
}
