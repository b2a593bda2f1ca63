// Files that the server makes or keeps, answered for the browser to save, and pages that it prints.
import type { Readable } from 'node:stream';
import { fewAtOnce } from './few-at-once.ts';
import type { Call, CompanyCall } from './routes.ts';

/** The content is a stream where the file may be larger than what fits into memory. */
export interface ServedFile<Content extends Buffer | Readable = Buffer> {
  name: string;
  type: string;
  content: Content;
}

/** The file's content, with the headers that make the browser save it under its name and never show it as a page. */
export function answerFile<Content extends Buffer | Readable>(
  { reply }: Call,
  { name, type, content }: ServedFile<Content>,
): Content {
  const plain = name.replace(/[^\x20-\x7e]|["\\%]/g, '_');
  const encoded = encodeURIComponent(name).replace(/['()*]/g, (sign) => `%${sign.charCodeAt(0).toString(16)}`);
  reply
    .type(type)
    .header('X-Content-Type-Options', 'nosniff')
    .header('Content-Disposition', `attachment; filename="${plain}"; filename*=UTF-8''${encoded}`);
  return content;
}

const fewFiles = fewAtOnce(8, 'Eight of your files are being sent already. Wait until one of them is there.');

/** The same for a file that is kept in the database. Each is read whole, and one person must not fill the memory. */
export const answerStoredFile = async (call: CompanyCall, read: () => Promise<ServedFile>): Promise<Buffer> =>
  answerFile(call, await fewFiles(call, read));

/** A PDF that the browser shows in place. */
export function answerPdf(call: Call, name: string, content: Buffer): Buffer {
  answerFile(call, { name, type: 'application/pdf', content });
  const disposition = String(call.reply.getHeader('Content-Disposition'));
  call.reply.header('Content-Disposition', disposition.replace('attachment', 'inline'));
  return content;
}

/** A page to print. It holds texts, pictures and its own styles, and runs nothing. */
export function answerPaper({ reply }: Call, page: string): string {
  reply
    .type('text/html; charset=utf-8')
    .header('Content-Security-Policy', "default-src 'none'; style-src 'unsafe-inline'; img-src data:");
  return page;
}
