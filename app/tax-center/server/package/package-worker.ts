// Packages are drawn here, in a process of its own: their ledgers have hundreds of pages.
import { describeTable, type ReportTable, tableToCsv, writeCsvRows } from '../../../reports/common/report-table.ts';
import { type PackagePaper, writePackagePdf } from './package-paper.ts';
import type { PackagePart } from './package-reports.ts';

export interface PackageContent {
  paper: PackagePaper;
  reports: PackagePart[];
}

const unpack = ({ table, parts }: PackagePart): ReportTable => ({
  ...table,
  rows: [...table.rows, ...parts.flatMap((part) => JSON.parse(part))],
});

export function drawPackage({ paper, reports }: PackageContent): Promise<Uint8Array> {
  return writePackagePdf(paper, reports.map(unpack));
}

/** All reports below each other, each with its name. */
export function writePackage({ paper, reports }: PackageContent): Uint8Array {
  const { company, taxYear } = paper;
  const texts = reports.map(unpack).map((table) => {
    const head = writeCsvRows([[table.title], [describeTable(table)], []]);
    return `\n${head}${tableToCsv(table).slice(1)}`;
  });
  return Buffer.from(`\uFEFF${writeCsvRows([[`${taxYear} Tax Package`], [company]])}${texts.join('')}`);
}
