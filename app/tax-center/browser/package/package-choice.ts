// What the user has chosen for the package, and the package as the server makes it of that.

import { requestFile } from '../../../frame/browser/request.ts';
import { eventSocket } from '../../../frame/browser/requests/event-socket.ts';
import { capitalizeFirst } from '../../../frame/common/words.ts';
import {
  type PackageFormat,
  type PackageProgress,
  type PackageReport,
  packageProgressEvent,
  packageReports,
  TAX_PACKAGE_REPORT_LABELS,
} from '../../common/package/package-reports.ts';
import { shown } from '../returns/tax-year.ts';

/** The id of the box that a report is ticked with. */
export const boxId = (report: PackageReport): string =>
  `taxPkg${report === 'arApAging' ? 'ARAPAging' : capitalizeFirst(report)}`;

/** Which reports are ticked. */
export function getTaxPackageSelection(): Record<PackageReport, boolean> {
  const isTicked = (report: PackageReport) =>
    (document.getElementById(boxId(report)) as HTMLInputElement | null)?.checked ?? false;
  return Object.fromEntries(packageReports.map((report) => [report, isTicked(report)])) as Record<
    PackageReport,
    boolean
  >;
}

export const getTaxPackageReportLabels = (selected: Record<PackageReport, boolean>): string[] =>
  packageReports.filter((report) => selected[report]).map((report) => TAX_PACKAGE_REPORT_LABELS[report]);

export const chosenFormat = (): PackageFormat =>
  document.querySelector<HTMLInputElement>('[name="taxPkgFormat"]:checked')?.value === 'csv' ? 'csv' : 'pdf';

/** Has the server make the package of the ticked reports. It tells how far it is. */
export async function fetchTaxPackage(onProgress: (progress: PackageProgress) => void): Promise<File> {
  const selection = getTaxPackageSelection();
  const reports = packageReports.filter((report) => selection[report]);
  const socket = eventSocket();
  socket?.on(packageProgressEvent, onProgress);
  try {
    const body = { taxYear: shown.taxYear, reports, packageFormat: chosenFormat() };
    return await requestFile('POST', '/api/tax/package/build', body);
  } finally {
    socket?.off(packageProgressEvent, onProgress);
  }
}
