// Reads trial balances and balance sheets, in a process of its own.
import { readFileRows } from '../../../frame/server/file-rows.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import {
  type ReadBalance,
  type ReadBalanceSheet,
  readBalanceSheet,
  readTrialBalance,
  UnreadableReport,
} from '../../common/balance-rows.ts';

interface ReportFile {
  path: string;
  filename: string;
}

export const readTrialBalanceFile = (file: ReportFile): Promise<ReadBalance[]> => read(file, readTrialBalance);
export const readBalanceSheetFile = (file: ReportFile): Promise<ReadBalanceSheet> => read(file, readBalanceSheet);

/**
 * Reading the rows and making sense of them are kept apart: the reader passed in decides what kind
 * of report comes out.
 */
async function read<Report>(file: ReportFile, reader: (rows: string[][]) => Report): Promise<Report> {
  const rows = await readFileRows(file);
  // An empty list of rows is not refused here; it goes on to the reader.
  if (!rows) throw badRequest('Unsupported file type. Upload a .csv, .xlsx or .xls file.');
  try {
    return reader(rows);
  } catch (error) {
    // Only an UnreadableReport has its message put before the user as a bad request; anything else
    // is thrown on unchanged.
    throw error instanceof UnreadableReport ? badRequest(error.message) : error;
  }
}
