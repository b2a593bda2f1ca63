// The QR code of a shared link, as a picture or as a sheet for the wall.
import { toBuffer } from 'qrcode';
import type { ServedFile } from '../../../frame/server/downloads.ts';
import { PdfPaper } from '../../../frame/server/pdf.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { readCompanyName } from '../requests/notices.ts';
import { readProfileRow } from './profiles.ts';

/**
 * Only 'pdf' gives the sheet; any other format, or none, gives the bare picture.
 */
export async function drawQrCode(
  companyId: number,
  profileId: number,
  format: string | undefined,
): Promise<ServedFile> {
  const { name, description, share_url: url } = await readProfileRow(companyId, profileId);
  // Besides profiles that aren't in link mode, this catches an installation without a base address
  // for its links.
  if (!url) throw badRequest('This profile has no share link');
  // Sheets in workshops get dirty: a third of the code may be lost.
  const picture = await toBuffer(url, { errorCorrectionLevel: 'H', margin: 2, width: 900 });
  if (format !== 'pdf') return { name: 'tamrix-portal-qr.png', type: 'image/png', content: picture };
  const paper = new PdfPaper({ title: name });
  const middle = paper.width / 2;
  // Leaves 72 free on either side: a sheet 612 wide has 468 for text.
  const width = paper.width - 144;
  const centred = { align: 'center', color: '#333333' } as const;
  // From here y moves down the sheet: each block starts where the last one ended, plus a gap.
  let y = paper.lines([await readCompanyName(companyId)], middle, 72, { ...centred, size: 16, color: '#666666' }) + 10;
  const title = { ...centred, size: 28, bold: true };
  y = paper.lines(paper.wrap(name, width, title), middle, y, title) + 8;
  const text = { ...centred, size: 13 };
  // Cut to six lines, so that a long description can't push the code off the sheet.
  if (description) y = paper.lines(paper.wrap(description, width, text).slice(0, 6), middle, y, text) + 8;
  // Keeps 150 below the code for the sentence and the written link. On a sheet 792 high with y at
  // 300 the code is 342 wide; further up it stops at 360.
  const size = Math.min(360, paper.height - y - 150);
  paper.image(picture, middle - size / 2, y, [size, size]);
  y += size + 16;
  paper.line('Scan this code with your phone to send a payment request.', middle, y, text);
  const small = { ...centred, size: 9, color: '#666666' };
  paper.lines(paper.wrap(url, width, small), middle, y + 24, small);
  return { name: 'tamrix-portal-qr.pdf', type: 'application/pdf', content: await paper.finish() };
}
