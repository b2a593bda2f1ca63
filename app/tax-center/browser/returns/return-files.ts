// The files in which the year's figures leave for the return, and the worksheet in a window of its own.
import { whileBusy } from '../../../frame/browser/busy-button.ts';
import { saveFile } from '../../../frame/browser/downloads.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { openPaper } from '../../../frame/browser/paper.ts';
import { RequestError, request, requestFile } from '../../../frame/browser/request.ts';
import { markup } from '../../../frame/common/markup.ts';
import type { PackageFile } from '../../common/package/package-reports.ts';
import type { TxfExport } from '../../common/returns/tax-year.ts';
import { worksheetPage } from '../../common/returns/worksheet-page.ts';
import { shown } from './tax-year.ts';

/**
 * Fetches the year's trial balance, return worksheet and TXF export and turns them into downloads,
 * a page in its own window, or attachments for the package. Names and paths are built from
 * `shown.taxYear` at the moment of the call. The functions behind buttons catch their failures and
 * tell the user, with `reasonOf` putting the caller's words in place of a `RequestError` and
 * passing on the message of anything else. The two attachment functions show nothing: a refusal
 * becomes null, and other errors go to the caller.
 */
const reasonOf = (error: unknown, refusal: string): string =>
  error instanceof RequestError ? refusal : (error as Error).message;

// For answers that come without a name.
const trialBalanceName = (format: string) => `tax-trial-balance-${shown.taxYear}.${format}`;
const worksheetName = () => `return-worksheet-${shown.taxYear}.csv`;

export async function downloadTaxTrialBalance(format: 'csv' | 'xlsx'): Promise<void> {
  // A missing checkbox counts as unchecked.
  const whole = (document.getElementById('taxTbWhole') as HTMLInputElement | null)?.checked ? '1' : '0';
  const path = `/api/tax/trial-balance-export?taxYear=${shown.taxYear}&format=${format}&whole=${whole}`;
  await whileBusy(
    document.getElementById(format === 'xlsx' ? 'taxTbXlsxBtn' : 'taxTbCsvBtn'),
    'Preparing…',
    async () => {
      try {
        saveFile(await requestFile('GET', path, undefined, trialBalanceName(format)));
        showNotice('Tax trial balance downloaded', 'success');
      } catch (error) {
        showNotice(`Could not export the tax trial balance: ${reasonOf(error, 'export failed')}`, 'error');
      }
    },
  );
}

const worksheetPath = (format: string) => `/api/tax/return-worksheet?taxYear=${shown.taxYear}&format=${format}`;

export async function downloadReturnWorksheetCsv(): Promise<void> {
  try {
    saveFile(await requestFile('GET', worksheetPath('csv'), undefined, worksheetName()));
  } catch (error) {
    showNotice(`Could not export the worksheet: ${reasonOf(error, 'export failed')}`, 'error');
  }
}

export async function openReturnWorksheet(): Promise<void> {
  // The window is opened before anything is awaited, because browsers tie pop-ups to the click.
  // Opened after the answer, it could be blocked.
  const paper = openPaper('Allow pop-ups to view the worksheet.');
  if (!paper) return;
  // `open` empties the document, so each call replaces the whole page: first the waiting text,
  // then the worksheet or the error.
  const write = (page: string) => {
    paper.document.open();
    paper.document.write(page);
    paper.document.close();
  };
  write('Building your worksheet…');
  await whileBusy(document.getElementById('returnWsBtn'), 'Building…', async () => {
    try {
      write(worksheetPage(await request('GET', worksheetPath('json'))));
    } catch (error) {
      const reason = reasonOf(error, 'could not build the worksheet');
      write(markup`<p style="color: #b91c1c">Could not build the worksheet: ${reason}</p>`.text);
    }
  });
}

/** The two CSV files that go with a package. Null when the server refuses one. */
export const getReturnWorksheetFile = (): Promise<PackageFile | null> =>
  readAttachment(worksheetPath('csv'), 'Return Worksheet', worksheetName());
/**
 * Always asks with `whole=1`, while the download buttons follow the checkbox.
 */
export const getTaxTrialBalanceFile = (): Promise<PackageFile | null> =>
  readAttachment(
    `/api/tax/trial-balance-export?taxYear=${shown.taxYear}&format=csv&whole=1`,
    'Tax Trial Balance',
    trialBalanceName('csv'),
  );

async function readAttachment(path: string, label: string, name: string): Promise<PackageFile | null> {
  try {
    // The `await` is needed: without it a failure would leave this function before the `catch`
    // could turn a refusal into null.
    return await attachmentOf(await requestFile('GET', path, undefined, name), label);
  } catch (error) {
    if (error instanceof RequestError) return null;
    throw error;
  }
}

export async function attachmentOf(file: File, label: string): Promise<PackageFile> {
  // `FileReader` works with events, so it is wrapped in a promise. The result is a data URL such
  // as `data:text/csv;base64,QUJD`.
  const address = await new Promise<string>((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(file);
  });
  // Only the Base64 text after the first comma is kept, here `QUJD`.
  const data = address.slice(address.indexOf(',') + 1);
  // Parameters are cut off: `text/csv;charset=utf-8` becomes `text/csv`.
  const type = file.type.split(';')[0]!;
  // Four Base64 characters stand for three bytes. The padding is counted too, so the figure can be
  // up to two above the file's size: 100 bytes make 136 characters and give 102.
  return { filename: file.name, label, content_type: type, data, size_bytes: Math.ceil((data.length * 3) / 4) };
}

export async function exportTXF(): Promise<void> {
  const say = (sentence: string) => document.getElementById('txfExportStatus')?.replaceChildren(sentence);
  say('Generating TXF file...');
  await whileBusy(document.getElementById('exportTxfBtn'), 'Exporting...', async () => {
    try {
      // `saveTxf` returns the closing sentence for the status line and throws only on failure.
      say(await saveTxf());
    } catch (error) {
      const reason = reasonOf(error, 'Failed to generate TXF file');
      showNotice(`Error exporting TXF: ${reason}`, 'error');
      say(`Export failed: ${reason}`);
    }
  });
}

async function saveTxf(): Promise<string> {
  const path = `/api/tax/export-txf?taxYear=${shown.taxYear}`;
  const answer = await request<TxfExport | { success: false; error?: string }>('GET', path);
  // Here the request went through, but the answer itself says no. A plain `Error` lets `reasonOf`
  // show the server's own words.
  if (!answer.success) throw new Error(answer.error || 'Export failed');
  const { taxYear, recordCount, txfContent, filename, unmappedAccounts } = answer;
  // No file is saved without records. This returns instead of throwing, so the status line doesn't
  // speak of a failed export.
  if (recordCount === 0) {
    showNotice(
      `No tax-mapped accounts with activity found for ${shown.taxYear}. Map your accounts in the Tax Categories tab first.`,
      'error',
    );
    return 'No mapped accounts found';
  }
  saveFile(new File([txfContent], filename, { type: 'text/plain;charset=utf-8' }));
  const skipped = unmappedAccounts.length;
  const left = skipped > 0 ? ` (${skipped} account(s) had unrecognized tax line values and were skipped)` : '';
  showNotice(`TXF exported: ${recordCount} tax line record(s) for ${taxYear}${left}`, 'success');
  return `${recordCount} records exported. File: ${filename}`;
}
