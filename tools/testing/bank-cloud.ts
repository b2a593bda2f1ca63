// Stands in for the cloud service behind which banks are linked. It says what the providers themselves say, in their own
// forms: whoever reads them meets their signs, pending lines, corrections and pages here.
import { once } from 'node:events';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { releaseAfterTests } from './release.ts';

type Fields = Record<string, any>;

/** A line as the provider of the older links has it. */
export interface TellerLine {
  id: string;
  date: string;
  description: string;
  amount: string;
  status?: 'pending' | 'posted';
}

/** What one call of Plaid's transactions may report. */
export interface PlaidChange {
  added?: Fields;
  modified?: Fields;
  removed?: Fields;
}

/** A call to one of the services that stand in beside the banks. */
export interface CloudRequest {
  /** Behind the service's name. */
  path: string;
  query: Record<string, string>;
  body: Fields;
  key: string;
}

interface CloudReply {
  status: number;
  body?: unknown;
}

const credential = 'credential-of-this-installation';
const pageSize = 2;

/** Starts it for the test file, and registers the installation there. */
export async function startBankCloud(): Promise<BankCloud> {
  const cloud = new BankCloud();
  const server = createServer(async (request, response) => {
    const planned = cloud.planned.findIndex(({ path }) => request.url!.includes(path));
    const instead = planned < 0 ? undefined : cloud.planned.splice(planned, 1)[0];
    const done = !instead || instead.isDone ? await cloud.answer(request) : undefined;
    const answer = (instead ?? done)!;
    if (answer.status === 0) request.socket.destroy();
    else response.writeHead(answer.status).end(JSON.stringify(answer.body ?? {}));
  }).listen(0, '127.0.0.1');
  releaseAfterTests(() => server.close());
  await once(server, 'listening');
  process.env.ADMIN_PANEL_URL = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  process.env.INSTALLATION_CREDENTIAL = credential;
  return cloud;
}

export class BankCloud {
  /**
   * Answers instead of the usual one, once each, to paths that contain the text. Status 0 breaks the connection. With `isDone`
   * the service does its work first: only the answer gets lost.
   */
  readonly planned: { path: string; status: number; body?: object; isDone?: true }[] = [];
  readonly calls: { path: string; body: Fields }[] = [];

  /** The older links, and what their accounts hold. */
  connections: Fields[] = [];
  readonly tellerLines = new Map<string, TellerLine[]>();

  /** Money that was sent to vendors, by the provider's ids. */
  readonly transfers = new Map<string, Fields>();

  /** What Plaid's window hands over, by its public token, and what then happens on each account. */
  readonly plaidConnections = new Map<string, Fields>();
  readonly plaidChanges = new Map<string, PlaidChange[]>();
  readonly plaidBalances = new Map<string, Fields>();

  /** The accounts that the user chooses in Stripe's window, and what each refresh of an account brings. */
  stripeAccounts: Fields[] = [];
  readonly stripeRefreshes = new Map<string, Fields[][]>();

  invitations: Fields[] = [];
  /** Addresses to which an invitation went. */
  readonly mailed: string[] = [];
  private readonly done = new Map<string, Fields>();

  /** Other services of the same address, by the part of the path behind `/api/`. */
  readonly services = new Map<string, (call: CloudRequest) => CloudReply | Promise<CloudReply>>();

  async answer(request: IncomingMessage): Promise<{ status: number; body?: unknown }> {
    const { pathname: path, searchParams } = new URL(request.url!, 'http://cloud');
    const body = request.method === 'POST' ? ((await json(request)) as Fields) : {};
    this.calls.push({ path: `${request.method} ${path}`, body });
    if (request.headers['x-corvanta-install-credential'] !== credential) return refused(401, 'Unknown installation');
    const [, , family, ...steps] = path.split('/') as string[];
    const service = this.services.get(family!);
    if (service) {
      const key = String(request.headers['idempotency-key']);
      return service({ path: steps.join('/'), query: Object.fromEntries(searchParams), body, key });
    }
    if (family === 'stripe-fc') return this.stripe(steps.join('/'), body, String(request.headers['idempotency-key']));
    if (steps[0] === 'plaid') return this.plaid(steps.slice(1), body);
    if (steps[0] === 'transfer')
      return steps[1]
        ? { status: 200, body: this.transfers.get(decodeURIComponent(steps[1])) }
        : this.transfer(body, request.headers);
    return this.teller(request.method!, steps, body);
  }

  private transfer(body: Fields, { 'idempotency-key': key }: IncomingMessage['headers']) {
    const id = `transfer_${key}`;
    if (!this.transfers.has(id)) this.transfers.set(id, { ...body, transfer_id: id, status: 'pending' });
    return { status: 200, body: this.transfers.get(id) };
  }

  /** Cursors are how many lines or changes the caller has seen. */
  private teller(method: string, [kind, id, step]: string[], { cursor, fromDate }: Fields) {
    if (kind === 'sync') {
      const lines = this.tellerLines.get(decodeURIComponent(id!));
      if (!lines) return refused(404, 'No such account');
      const fresh = lines.slice(Number(cursor ?? 0)).filter((line) => !fromDate || line.date >= fromDate);
      return { status: 200, body: { transactions: fresh, cursor: String(lines.length) } };
    }
    if (kind === 'purge-all') this.connections = [];
    if (kind === 'connections' && !id) return { status: 200, body: this.connections };
    const connection = this.connections.find((each) => String(each.id) === id);
    if (method === 'DELETE') this.connections = this.connections.filter((each) => each !== connection);
    if (step === 'health') return { status: 200, body: { healthy: connection?.status === 'active' } };
    return { status: 200, body: { accounts: connection?.accounts } };
  }

  private plaid([kind, ...steps]: string[], body: Fields) {
    if (kind === 'link-token')
      return { status: 200, body: { linkToken: 'link-token', updateMode: Boolean(body.connectionId) } };
    if (kind === 'exchange') return { status: 200, body: this.plaidConnections.get(body.publicToken) };
    if (kind === 'connections') return { status: steps.length === 1 ? 200 : 404 };
    const { accountId, cursor } = body;
    const start = Number(cursor ?? 0);
    const changes = this.plaidChanges.get(accountId) ?? [];
    const page = changes.slice(start, start + pageSize);
    const listed = (kind: keyof PlaidChange) => page.flatMap((change) => change[kind] ?? []);
    return {
      status: 200,
      body: {
        accounts: [{ account_id: accountId, balances: this.plaidBalances.get(accountId) ?? {} }],
        added: listed('added'),
        modified: listed('modified'),
        removed: listed('removed'),
        next_cursor: String(start + page.length),
        has_more: start + page.length < changes.length,
      },
    };
  }

  private stripe(operation: string, body: Fields, key: string): { status: number; body?: unknown } {
    if (body.installation_credential !== credential) return refused(401, 'Unknown installation');
    switch (operation) {
      case 'config':
        return { status: 200, body: { publishable_key: 'pk_test' } };
      case 'create-session':
        return { status: 200, body: { client_secret: 'secret', session_id: 'fcsess_1', customer_id: 'cus_1' } };
      case 'complete-session':
        return { status: 200, body: { accounts: this.stripeAccounts } };
      case 'refresh-transactions':
        return { status: 200, body: this.refreshTransactions(body) };
      case 'refresh-balance':
        return { status: 200, body: { balance: { current: { usd: 95_000 }, cash: { available: { usd: 90_050 } } } } };
      case 'invitations/list':
        return { status: 200, body: { invitations: this.invitations } };
      case 'invitations/claim':
        return { status: 200, body: { claimed: this.invitations.filter((each) => each.accounts) } };
      case 'invitations/create': {
        if (!this.done.has(key)) this.mailed.push(body.client_email);
        const invitation = this.done.get(key) ?? { id: this.done.size + 1, status: 'sent', ...body };
        this.done.set(key, invitation);
        return { status: 200, body: invitation };
      }
      default:
        return { status: 200 };
    }
  }

  private refreshTransactions({ stripe_account_id: account, after, starting_after }: Fields): Fields {
    const refreshes = this.stripeRefreshes.get(account) ?? [];
    const changed = refreshes.slice(Number(after ?? 0)).flat();
    const start = changed.findIndex((each) => each.id === starting_after) + 1;
    const transactions = changed.slice(start, start + pageSize);
    return { transactions, has_more: start + pageSize < changed.length, refresh_id: String(refreshes.length) };
  }
}

const refused = (status: number, error: string) => ({ status, body: { error } });
