// Reads the trips of a file from elsewhere, in a process of its own.
import { readFileRows } from '../../../frame/server/file-rows.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type { UploadedFile } from '../../../frame/server/uploads.ts';
import type { ImportedTrip } from '../../common/mileage.ts';
import { mileageParseRows } from './mileage-rows.ts';

export async function readMileageFile(file: Pick<UploadedFile, 'filename' | 'path'>): Promise<ImportedTrip[]> {
  const rows = await readFileRows(file);
  if (rows) return mileageParseRows(rows).trips;
  const [extension = ''] = /\.[^.]*$/.exec(file.filename.toLowerCase()) ?? [];
  throw badRequest(`Unsupported file type ${extension}. Upload the .csv or .xlsx QuickBooks exports.`);
}
