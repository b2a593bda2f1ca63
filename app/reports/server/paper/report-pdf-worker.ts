// Long reports are drawn here, in a process of its own.
import type { PaperSize } from '../../../frame/server/pdf.ts';
import type { ReportTable } from '../../common/report-table.ts';
import { writeReportPdf } from './report-pdf.ts';

export interface ReportPaper {
  table: ReportTable;
  today: string;
  size: PaperSize;
}

export const drawReport = ({ table, today, size }: ReportPaper): Promise<Uint8Array> =>
  writeReportPdf(table, today, size);
