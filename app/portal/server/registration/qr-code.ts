// A form's address for walls and windows: a code by itself, or on a poster.
import { toBuffer } from 'qrcode';
import { localDateStr } from '../../../frame/common/local-dates.ts';
import { database } from '../../../frame/server/database.ts';
import type { ServedFile } from '../../../frame/server/downloads.ts';
import { heightOfLines, PdfPaper } from '../../../frame/server/pdf.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { type PortalRow, regShareUrl, requirePortal } from './portal-row.ts';
import { regCompanyIdentifier } from './publication.ts';

export async function drawPortalCode(companyId: number, id: number, format = 'png'): Promise<ServedFile> {
  const portal = await requirePortal(companyId, id);
  const kind = format.toLowerCase();
  if (kind !== 'png' && kind !== 'pdf') throw badRequest('format must be png or pdf');
  const url = regShareUrl(portal.share_token);
  if (!url) throw badRequest('The form has no address yet: this installation is not connected to the online service.');
  // "Summer Dance 2027!" turns into "Summer-Dance-2027-" and loses the last hyphen. Cutting one
  // hyphen at each end is enough, because every run has shrunk to one. A name without Latin
  // letters or digits becomes "registration".
  const name = `${portal.name.replace(/[^a-z0-9]+/gi, '-').replace(/^-|-$/g, '') || 'registration'}-qr.${kind}`;
  if (kind === 'pdf') return { name, type: 'application/pdf', content: await drawPoster(portal, url) };
  const content = await toBuffer(url, { width: 800, margin: 2, errorCorrectionLevel: 'M' });
  return { name, type: 'image/png', content };
}

const margin = 54;
const codeSize = 300;

/**
 * Lays the page out from top to bottom: write returns the height at which its text ended, and the
 * next block starts from there.
 */
async function drawPoster({ company_id, name, description, closes_at }: PortalRow, url: string): Promise<Buffer> {
  const { rows } = await database.query<{ name: string }>('SELECT name FROM companies WHERE id = $1', [company_id]);
  const code = await toBuffer(url, { width: 700, margin: 1, errorCorrectionLevel: 'M' });
  const paper = new PdfPaper({ title: name });
  const width = paper.width - 2 * margin;
  const write = (text: string, y: number, size: number, color: string, room: number): number => {
    const style = { size, color, align: 'center' } as const;
    // Text that wraps to more lines than its room holds loses the rest, but the first line is kept
    // in any case.
    const lines = paper.wrap(text, width, style);
    // Whatever somebody writes above it, the code stays on the page.
    return paper.lines(
      lines.slice(0, Math.max(1, Math.floor(room / heightOfLines(1, size)))),
      paper.width / 2,
      y,
      style,
    );
  };
  // The rooms add up: with all three texts at their limit the code starts at 54 + 60 + 8 + 65 + 6
  // + 112 + 14 = 319, and the closing date ends by 728.
  let y = write(regCompanyIdentifier(rows[0]?.name ?? null), margin, 26, '#1e3a8a', 60);
  y = write(name, y + 8, 18, '#1f2937', 65);
  if (description) y = write(description, y + 6, 12, '#4b5563', 112);
  y += 14;
  paper.image(code, (paper.width - codeSize) / 2, y, [codeSize, codeSize]);
  y = write('Scan with your phone camera to register', y + codeSize + 20, 14, '#1f2937', 16);
  const start = y + 8;
  y = write(url, start, 9, '#6b7280', 40);
  // The clickable area spans the lines that the address took, so a wrapped address works on each
  // of them.
  paper.link(margin, start, width, y - start, url);
  if (closes_at) write(`Registration closes ${longDate(closes_at)}.`, y + 12, 11, '#1f2937', 13);
  return paper.finish();
}

function longDate(moment: Date): string {
  // The local calendar day is set to midnight UTC and also printed in UTC, so the server's time
  // zone can't move it: 2027-06-30 reads June 30, 2027.
  const day = new Date(`${localDateStr(moment)}T00:00:00Z`);
  return day.toLocaleDateString('en-US', { month: 'long', day: 'numeric', year: 'numeric', timeZone: 'UTC' });
}
