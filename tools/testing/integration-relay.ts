// Stands in for the maker's integration relay, with the shops and payment services behind it. It keeps what they report until it is
// taken over, hands out their records, and repeats, reorders, withholds or loses things when a test says so.
import { once } from 'node:events';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { query } from '../../app/frame/server/database.ts';
import { releaseAfterTests } from './release.ts';

type Fields = Record<string, any>;

export interface RelayConnection {
  connection_ref: string;
  provider: string;
  company_ref: string;
  status: 'pending' | 'active' | 'refused';
  account_id: string | null;
  display_name: string | null;
  settings: Fields;
  access_token: string | null;
}

export interface RelayEvent {
  id: string;
  connection_ref: string;
  event_type: string;
  occurred_at: string;
  payload: Fields;
}

interface Reply {
  status: number;
  body?: unknown;
}

/** For servers in processes of their own, which read the relay's address from the database. */
export const relayCredential = 'credential-of-this-installation';

/** Starts it for the test file, whose database is there already, and registers the installation at it. */
export async function startIntegrationRelay(): Promise<IntegrationRelay> {
  const relay = new IntegrationRelay();
  const server = createServer(async (request, response) => {
    const sent = await text(request);
    const body = sent ? (JSON.parse(sent) as Fields) : {};
    const path = request.url!.replace('/api/integration-relay/', '');
    relay.calls.push({ path, body });
    const fate = relay.fate(path, body);
    const reply = fate === 'down' ? null : (fate ?? relay.answer(path, body, request.headers));
    if (reply === null) request.socket.destroy();
    else response.writeHead(reply.status).end(reply.body === undefined ? '' : JSON.stringify(reply.body));
  }).listen(0, '127.0.0.1');
  releaseAfterTests(() => {
    server.closeAllConnections();
    server.close();
  });
  await once(server, 'listening');
  relay.address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  process.env.INSTALLATION_CREDENTIAL = relayCredential;
  await query(
    "INSERT INTO installation_config (installation_id, integration_relay_url) VALUES ('installation-1', $1)",
    [relay.address],
  );
  return relay;
}

export class IntegrationRelay {
  readonly calls: { path: string; body: Fields }[] = [];
  readonly connections = new Map<string, RelayConnection>();
  /** What marketplaces have shown, and the accounts that it stands for. */
  readonly claimCodes = new Map<string, Partial<RelayConnection>>();
  /** What a provider knows, by `provider object_type id`. A function answers for records that change. */
  readonly records = new Map<string, Fields>();
  /** Not taken over yet. */
  events: RelayEvent[] = [];
  /** Answers instead of the usual one; 'down' breaks the connection. */
  fate: (path: string, body: Fields) => Reply | 'down' | undefined = () => undefined;
  /** In which order events are handed out. */
  order: (events: RelayEvent[]) => RelayEvent[] = (events) => events;
  /** Hands these out again although they were acknowledged. */
  readonly repeated: RelayEvent[] = [];
  address = '';
  /** The API keys of the installation, as it has told of them. */
  keys: Fields[] = [];
  /** Hooks that automation tools have subscribed with a key: the types of events, by its prefix. */
  readonly hooks = new Map<string, string[]>();
  /** What reached those hooks. */
  readonly heard: { key_prefix: string; event: Fields; timestamp: string; signature: string }[] = [];
  /** What automation tools have asked for; one is handed out until its result has come. */
  readonly commands: Fields[] = [];
  readonly results = new Map<string, Fields>();
  private given = 0;
  /** The latest connection of each account. */
  private readonly accounts = new Map<string, string>();

  answer(path: string, body: Fields, headers: IncomingMessage['headers']): Reply {
    // Deliveries of events prove themselves by their signature.
    const [, ingested] = /^bridge\/ingest\/(.+)$/.exec(path) ?? [];
    if (ingested) {
      const [timestamp, signature] = [headers['x-corvanta-timestamp'], headers['x-corvanta-signature']].map(String);
      this.heard.push({ key_prefix: ingested, event: body, timestamp: timestamp!, signature: signature! });
      return { status: 202 };
    }
    if (
      headers['x-corvanta-install-id'] !== 'installation-1' ||
      headers['x-corvanta-install-credential'] !== relayCredential
    )
      return { status: 401, body: { error: 'unknown_installation' } };
    if (path === 'connect') return this.connect(body);
    if (path === 'claim') return this.claim(body);
    if (path === 'connections')
      return answered({ connections: body.connection_refs.flatMap((ref: string) => this.connections.get(ref) ?? []) });
    if (path === 'events') return this.handOut(body);
    if (path === 'events/acknowledge') return this.forget(body.ids);
    if (path === 'revoke') return answered({ revoked: this.connections.delete(body.relay_install_id) });
    if (path.startsWith('bridge/')) return this.bridge(path.slice('bridge/'.length), body);
    const [provider, step] = path.split('/');
    if (step === 'hydrate') return this.hydrate(provider!, body);
    return { status: 404, body: { error: 'not_found' } };
  }

  /** An automation tool asks for something with a key. */
  command(key_prefix: string, action: string, payload: Fields): string {
    this.given += 1;
    const id = `command-${this.given}`;
    this.commands.push({ id, action, key_prefix, payload });
    return id;
  }

  private bridge(path: string, body: Fields): Reply {
    if (path === 'keys') this.keys = body.keys;
    const [, id] = /^commands\/(.+)\/result$/.exec(path) ?? [];
    if (id) this.results.set(id, body);
    if (path === 'commands')
      return answered({ commands: this.commands.filter((each) => !this.results.has(each.id)).slice(0, body.max) });
    if (path !== 'subscriptions') return { status: 204 };
    const keys = [...this.hooks].map(([key_prefix, events]) => ({
      key_prefix,
      events,
      ingest_secret: `of ${key_prefix}`,
    }));
    return answered({ ingest_base: this.address, keys });
  }

  private connect({ provider, company_ref }: Fields): Reply {
    const { connection_ref } = this.add({ provider, company_ref });
    return answered({ connection_ref, authorize_url: `https://${provider}.example/authorize?ref=${connection_ref}` });
  }

  private add(fields: Partial<RelayConnection>): RelayConnection {
    this.given += 1;
    const connection = {
      connection_ref: `connection-${this.given}`,
      provider: '',
      company_ref: '',
      status: 'pending' as const,
      account_id: null,
      display_name: null,
      settings: {},
      access_token: null,
      ...fields,
    };
    this.connections.set(connection.connection_ref, connection);
    return connection;
  }

  private claim({ provider, company_ref, claim_code }: Fields): Reply {
    const account = this.claimCodes.get(claim_code);
    if (!account) return { status: 404, body: { error: 'invalid_code' } };
    this.claimCodes.delete(claim_code);
    return answered(this.add({ provider, company_ref, status: 'active', ...account }));
  }

  /** The user allows the latest connection of this provider that waits. */
  approve(provider: string, account: Partial<RelayConnection> = {}): string {
    const waiting = [...this.connections.values()].filter((each) => each.provider === provider);
    const connection = waiting.findLast((each) => each.status === 'pending')!;
    const named = { account_id: `${provider}-account`, display_name: `Harbour Goods at ${provider}` };
    Object.assign(connection, { status: 'active', ...named, ...account });
    // What happened at the account meanwhile belongs to its latest connection.
    const earlier = this.accounts.get(`${provider} ${connection.account_id}`);
    for (const event of this.events)
      if (event.connection_ref === earlier) event.connection_ref = connection.connection_ref;
    this.accounts.set(`${provider} ${connection.account_id}`, connection.connection_ref);
    return connection.connection_ref;
  }

  /** Something happens at the provider. */
  report(connectionRef: string, event_type: string, payload: Fields, occurredAt = new Date()): RelayEvent {
    this.given += 1;
    const event = {
      id: `event-${this.given}`,
      connection_ref: connectionRef,
      event_type,
      occurred_at: occurredAt.toISOString(),
      payload,
    };
    this.events.push(event);
    return event;
  }

  private handOut({ connection_refs, max }: Fields): Reply {
    const isAskedFor = (event: RelayEvent) => connection_refs.includes(event.connection_ref);
    const waiting = this.order([...this.repeated.splice(0), ...this.events].filter(isAskedFor));
    return answered({ events: waiting.slice(0, max), more: waiting.length > max });
  }

  private forget(ids: string[]): Reply {
    const known = new Set(ids);
    this.events = this.events.filter((event) => !known.has(event.id));
    return { status: 204 };
  }

  private hydrate(provider: string, { connection_ref, object_type, object_id }: Fields): Reply {
    if (this.connections.get(connection_ref)?.status !== 'active')
      return { status: 403, body: { error: 'connection_revoked' } };
    const object = this.records.get(`${provider} ${object_type} ${object_id}`);
    return object ? answered({ object }) : { status: 404, body: { error: 'object_gone' } };
  }
}

const answered = (body: unknown): Reply => ({ status: 200, body });
