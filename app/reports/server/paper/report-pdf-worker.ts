// Long reports are drawn here, in a process of its own.
import type { PaperSize } from '../../../frame/server/pdf.ts';
import type { ReportTable } from '../../common/report-table.ts';
import { writeReportPdf } from './report-pdf.ts';

export interface ReportPaper {
  table: ReportTable;
  /** Further rows as JSON, part by part: to copy them so takes the server less time than as objects. */
  parts?: string[];
  today: string;
  size: PaperSize;
}

export function drawReport({ table, parts = [], today, size }: ReportPaper): Promise<Uint8Array> {
  const rows = [...table.rows, ...parts.flatMap((part) => JSON.parse(part))];
  return writeReportPdf({ ...table, rows }, today, size);
}
