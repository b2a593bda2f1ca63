// A mail server for tests, which keeps what a company sends through it.
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { SMTPServer } from 'smtp-server';
import { releaseAfterTests } from './release.ts';
import type { CompanySession } from './session.ts';

export interface CaughtMail {
  /** Everybody who gets it, blind copies included. */
  to: string[];
  subject: string;
  /** The decoded part of that type; empty when there is none. */
  part(type: string): Buffer;
}

/** What the server says to a sender or a reader whom it turns away; nothing to all others. */
type Refuse = (who: { password?: string | null; reader?: string }) => string | undefined;

/** Makes the company send through a server of its own, and answers the list that its messages are added to. */
export async function catchMail(books: CompanySession, refuse: Refuse = () => undefined): Promise<CaughtMail[]> {
  const mails: CaughtMail[] = [];
  const errorOf = (sentence: string, responseCode: number) => Object.assign(new Error(sentence), { responseCode });
  const catcher = new SMTPServer({
    disabledCommands: ['STARTTLS'],
    onAuth: ({ username, password }, _session, done) => {
      const refusal = refuse({ password });
      return refusal ? done(errorOf(refusal, 534)) : done(null, { user: username });
    },
    onRcptTo: ({ address }, _session, done) => {
      const refusal = refuse({ reader: address });
      return refusal ? done(errorOf(refusal, 550)) : done();
    },
    onData: async (stream, { envelope }, done) => {
      const source = await text(stream);
      mails.push({
        to: envelope.rcptTo.map(({ address }) => address),
        subject: /^Subject: (.*(?:\r\n .*)*)/m.exec(source)![1]!.replaceAll('\r\n', ''),
        part: (type) => partOf(source, type),
      });
      done();
    },
  });
  catcher.on('error', () => {});
  const listening = catcher.listen(0, '127.0.0.1');
  await once(listening, 'listening');
  releaseAfterTests(() => new Promise<void>((resolve) => catcher.close(resolve)));
  await books.put(`/api/companies/${books.companyId}/email-settings`, {
    email_method: 'smtp',
    smtp_host: '127.0.0.1',
    smtp_port: (listening.address() as AddressInfo).port,
    smtp_secure: false,
    smtp_user: 'erika@example.org',
    smtp_password: 'password',
  });
  return mails;
}

function partOf(source: string, type: string): Buffer {
  const start = source.indexOf(`Content-Type: ${type}`);
  if (start < 0) return Buffer.alloc(0);
  const bodyStart = source.indexOf('\r\n\r\n', start) + 4;
  const head = source.slice(start, bodyStart);
  // A line of dashes alone is part of the text.
  const body = source.slice(bodyStart).split(/\r\n--[^\s-]|\r\n----_/, 1)[0]!;
  if (/encoding: base64/i.test(head)) return Buffer.from(body, 'base64');
  if (!/encoding: quoted-printable/i.test(head)) return Buffer.from(body);
  const bytes = body
    .replace(/=\r\n/g, '')
    .replace(/=([\dA-F]{2})/g, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)));
  return Buffer.from(bytes, 'latin1');
}
