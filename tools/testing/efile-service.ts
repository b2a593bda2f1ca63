// Stands in for the service that files 1099 forms: it knows its customers by their signed requests, takes forms into
// submissions, and loses answers when a test says so.
import { createHmac, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { releaseAfterTests } from './release.ts';

/**
 * Answers the calls of a filing client over HTTP on a free local port and keeps the filed forms in
 * memory. A request first meets the fate that a test may have set for its path, then the check of
 * its access token, then the branch for its path. Forms enter as CREATED records that share a
 * submission's id, and can be transmitted or deleted only in that state. Refusals are told by
 * `StatusCode` in the body, while the HTTP status stays 200. Tests read `calls` and `records` to
 * see what arrived.
 */
type Fields = Record<string, any>;

export interface FiledRecord {
  SubmissionId: string;
  RecordId: string;
  PayeeRef: string;
  /** As the form brought it. */
  recipient: Fields;
  amount: number;
  /**
   * Transmitting moves a record from CREATED to TRANSMITTED. No call leads to ACCEPTED, so a test
   * sets that on the record itself.
   */
  status: 'CREATED' | 'TRANSMITTED' | 'ACCEPTED';
}

/** The company's account there, as the settings take it. */
export const efileAccount = {
  tb_client_id: 'client-7',
  tb_client_secret: 'secret-of-client',
  tb_user_token: 'user-token-7',
};

/**
 * Await this before the client is used: the port is known only once the server listens, and the
 * addresses in the environment are set after that.
 */
export async function startEfileService(): Promise<EfileService> {
  const service = new EfileService();
  const server = createServer(async (request, response) => {
    const { pathname, searchParams } = new URL(request.url!, 'http://efile');
    // Queries give their values as text, where a JSON body can hold lists. That is why Delete
    // splits its `RecordIds` and Transmit does not.
    const body = request.method === 'POST' ? ((await json(request)) as Fields) : Object.fromEntries(searchParams);
    const path = pathname.slice(1);
    const fate = service.fates.get(path);
    // A fate holds for one call, so a client's second try at the same path goes through.
    service.fates.delete(path);
    // Only 'down' skips the work. With 'lost' and 'timed out' the records have already changed
    // when the answer fails to arrive, so a client that simply repeats a Create files its forms
    // twice.
    const reply = fate === 'down' ? {} : service.answer(path, body, request);
    if (fate === 'timed out') response.writeHead(504).end('{"message":"Endpoint request timed out"}');
    else if (fate) response.destroy();
    else response.end(JSON.stringify(reply));
  }).listen(0, '127.0.0.1');
  releaseAfterTests(() => server.close());
  await once(server, 'listening');
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // Live and sandbox addresses all lead here, so either setting of the client reaches this server.
  for (const name of ['API_URL', 'AUTH_URL', 'SANDBOX_API_URL', 'SANDBOX_AUTH_URL'])
    process.env[`TAXBANDITS_${name}`] = address;
  return service;
}

export class EfileService {
  readonly calls: { path: string; body: Fields }[] = [];
  readonly records: FiledRecord[] = [];
  /**
   * What becomes of the next call of a path. 'lost': it is done, but not answered. 'timed out': the same, but the gateway
   * before the service answers. 'down': not even done.
   */
  readonly fates = new Map<string, 'lost' | 'timed out' | 'down'>();
  /** Numbers that it refuses. */
  readonly wrongNumbers = new Set<string>();

  answer(path: string, body: Fields, { headers }: IncomingMessage): Fields {
    if (path === 'v2/tbsauth') return this.signIn(String(headers.authentication));
    if (headers.authorization !== 'Bearer access') return { StatusCode: 401, StatusMessage: 'Unauthorized' };
    // Noted after the token check, so sign-ins and unauthorized requests don't appear in `calls`.
    this.calls.push({ path, body });
    const records = this.records.filter((record) => record.SubmissionId === body.SubmissionId);
    switch (path) {
      case 'Business/Create':
        return { StatusCode: 200, BusinessId: 'business-1' };
      case 'Form1099NEC/Create':
        return this.create(body.ReturnData);
      case 'Form1099NEC/List':
        // Lists the records of all submissions, without the recipient's details.
        return { StatusCode: 200, Form1099Records: this.records.map(({ recipient: _, ...record }) => record) };
      case 'Form1099NEC/Transmit':
        // Without `RecordIds` the whole submission is transmitted.
        return this.transmit(records.filter(({ RecordId }) => body.RecordIds?.includes(RecordId) ?? true));
      case 'Form1099NEC/Delete':
        // Takes ids joined by commas: 'a,b' removes both records, if they belong to the
        // submission.
        return this.remove(records.filter(({ RecordId }) => body.RecordIds.split(',').includes(RecordId)));
      case 'Form1099NEC/Status':
        return {
          StatusCode: 200,
          FormRecords: records.map(({ RecordId, status }) => ({
            RecordId,
            Status: { FederalReturn: { Status: status } },
          })),
        };
      case 'Form1099NEC/RequestDraftPdfUrl':
        return { StatusCode: 200, DraftPdfRecords: [{ DraftPdfUrl: 'https://efile.example/draft.pdf' }] };
      case 'Form1099NEC/RequestPdfURLs':
        return { StatusCode: 200, FormRecords: [{ CopyB: { Masked: 'https://efile.example/copy-b.pdf' } }] };
      default:
        return { StatusCode: 404, StatusMessage: 'No such method' };
    }
  }

  private signIn(signed: string): Fields {
    const [head, claims, signature] = signed.split('.');
    // Despite its name, `secret` holds the signature that is expected: the HMAC of the first two
    // parts, as in a JWT signed with HS256. The claims must also name the client as issuer and the
    // user token as audience.
    const secret = createHmac('sha256', efileAccount.tb_client_secret).update(`${head}.${claims}`).digest('base64url');
    const { iss, aud } = JSON.parse(Buffer.from(claims!, 'base64url').toString());
    const isKnown = signature === secret && iss === efileAccount.tb_client_id && aud === efileAccount.tb_user_token;
    return isKnown
      ? { StatusCode: 200, AccessToken: 'access' }
      : { StatusCode: 401, StatusMessage: 'Invalid signature' };
  }

  private create(forms: Fields[]): Fields {
    const SubmissionId = randomUUID();
    const [SuccessRecords, ErrorRecords]: [Fields[], Fields[]] = [[], []];
    for (const { SequenceId, Recipient: recipient, NECFormData } of forms) {
      // A refused number costs only its own form; the others of the same call are still filed.
      if (this.wrongNumbers.has(recipient.TIN)) {
        ErrorRecords.push({ SequenceId, Errors: [{ Message: `TIN ${recipient.TIN} is not valid.` }] });
        continue;
      }
      const record = { SubmissionId, RecordId: randomUUID(), PayeeRef: recipient.PayeeRef };
      this.records.push({ ...record, recipient, amount: NECFormData.B1NEC, status: 'CREATED' });
      SuccessRecords.push({ SequenceId, ...record });
    }
    // One good form is enough for 200: of three forms with one wrong number, two are filed and one
    // comes back as an error. If all are refused, or none was sent, it is 400.
    const StatusCode = SuccessRecords.length > 0 ? 200 : 400;
    return { StatusCode, SubmissionId, Form1099Records: { SuccessRecords, ErrorRecords } };
  }

  private remove(records: FiledRecord[]): Fields {
    // All or nothing: a single record that has been transmitted keeps the whole call from
    // deleting.
    if (records.length === 0 || records.some(({ status }) => status !== 'CREATED'))
      return { StatusCode: 400, StatusMessage: 'Nothing to delete' };
    // `records` is a filtered list of its own, so taking entries out of `this.records` doesn't
    // disturb the loop.
    for (const record of records) this.records.splice(this.records.indexOf(record), 1);
    return { StatusCode: 200 };
  }

  private transmit(records: FiledRecord[]): Fields {
    // Transmitting the same records again is refused, which a client meets when it repeats a call
    // whose answer was lost.
    if (records.length === 0 || records.some(({ status }) => status !== 'CREATED'))
      return { StatusCode: 400, StatusMessage: 'Nothing to transmit' };
    // These are the same objects as in `this.records`, so Status and List show the change at once.
    for (const record of records) record.status = 'TRANSMITTED';
    return { StatusCode: 200 };
  }
}
