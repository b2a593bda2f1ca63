// What a connector says of its service. Everything else, from fetching a record to the entry in the books, is done for it by
// `passes.ts` and what stands beside it.
import type { Author } from '../../../frame/server/audit.ts';
import type { Runner, Transaction } from '../../../frame/server/database.ts';
import type { AccountMapping, Answers, MappingModule } from '../mapping/mapping-module.ts';

export interface Connector {
  slug: string;
  /** The service's name for people. */
  label: string;
  emoji: string;
  mapping: MappingModule;
  /** By event type, trimmed and in lower case. */
  handlers: Readonly<Record<string, Handler>>;
  /** Records are fetched through the relay; otherwise events carry them whole. */
  isHydrated: boolean;
  /** The id of the record that an event is about, or null. */
  externalIdOf(payload: Fields, handler: Handler): string | null;
  /** The customers of entries, by the entry. Those without one are posted all the same, and so are all if this fails. */
  resolveCustomers?(
    client: Transaction,
    connection: ConnectionRow,
    entries: readonly ConnectorEntry[],
    author: Author,
  ): Promise<ReadonlyMap<ConnectorEntry, number>>;
  /**
   * Called when the entry is in the books, and once more when its client, whom nobody knew, has become a customer. Whatever it does,
   * the entry stands. What fails or breaks off is done again.
   */
  onPosted?(posted: PostedRecord): Promise<void>;
  /** What a recorded sale has moved of the company's goods, or null. */
  stockOf?(record: any, handler: Handler): StockSale | null;
  /** Stands before the ids of sales in the numbers of their cost entries: "SQ-". */
  stockPrefix?: string;
  /** For services that don't report everything: stores events of their own (`addEvents`) before each pass. */
  findMore?(connection: ConnectionRow): Promise<unknown>;
}

export type Fields = Record<string, any>;

/** A row of `integration_connections`. */
export interface ConnectionRow {
  id: number;
  company_id: number;
  provider_slug: string;
  status: string;
  display_name: string | null;
  external_account: string | null;
  relay_install_id: string | null;
  access_token_encrypted: string | null;
  settings: Fields;
  activated_at: Date | null;
}

export interface Handler<Normal = any> {
  /** The kind of record, under which its entry is claimed. */
  type: string;
  /** What the relay is asked for; the same word without one. */
  object?: string;
  /** The service's record as the builder reads it, or null for one that can't be read. */
  normalize(record: Fields): Normal | null;
  /**
   * The record is a client there, and `normalize` answers a `Contact`. It posts nothing, and becomes a customer before anything else
   * is recorded, whether or not accounts are chosen.
   */
  isContact?: true;
  /** The handler that the record belongs to, for services that report several kinds under one name. */
  turnsInto?(record: Normal): Handler | null;
  /** Null where nothing is posted. */
  build: ((record: Normal, mapping: AccountMapping, options: BuildOptions) => BuildResult) | null;
  /** Records that this one counts on. Those that the books lack are fetched and posted before it. */
  needs?(record: Normal): readonly NeededRecord[];
  /** For what changes no books, such as settings of the shop. It is noted before anybody has chosen accounts. */
  note?(connection: ConnectionRow, payload: Fields): Promise<void>;
}

export interface NeededRecord {
  /** The link that tells whether the books have it, or for a sale the name of its payment. */
  external_type: string;
  external_id: string;
  payment?: string;
  /** How it is fetched: the type of an event that would tell of it, and the id to ask for. */
  eventType: string;
  id: string;
}

export interface BuildOptions {
  /** Records in other currencies are refused. */
  base_currency: string;
  /** What was answered when the mapping was saved. */
  answers: Answers;
  /** Accounts with clients' money by their ids. They may have become that after they were chosen. */
  trustAccounts?: ReadonlyMap<number, string>;
}

export interface Refused {
  ok: false;
  /** A word for the cause. */
  reason: string;
  /** The sentence for the list of skipped items. */
  message: string;
  /** It may settle by itself: a few passes try again before people see it. */
  isPassing?: true;
}

/** Without entries there was nothing to post, and nothing for people to look at. */
export interface Built {
  ok: true;
  entries: readonly ConnectorEntry[];
  /** Parts of the record that could not be posted. The others are. */
  skipped?: readonly Refused[];
}

export type BuildResult = Refused | Built;

export interface ConnectorEntry {
  /** The link that the entry claims: nobody posts the same one again. */
  external_type: string;
  external_id: string;
  /** The day on which the money moved; today without one. */
  date: string | null;
  memo: string;
  reference: string | null;
  transaction_type: string;
  /**
   * The type of another entry of the same record, which holds all of this one if both are new. It is posted by itself where that one
   * was in the books before this came.
   */
  isPartOf?: string;
  customer_external_id?: string | null;
  /** It bills a customer. On the cash basis its income counts as it is paid. */
  isInvoice?: true;
  /** What of it pays which entries that bill a customer, in the books or not. The rest pays the customer's oldest ones. */
  pays?: readonly PaidEntry[];
  lines: readonly ConnectorLine[];
  /** What a customer paid with this sale, or got back: it counts once, whoever reports it. */
  payments?: readonly PaymentPart[];
  movement?: 'sale' | 'refund';
  /** The lines come from an order, and so tell tax and shipping. */
  isItemized?: boolean;
  /** What the bank's statement shows as a line of its own. Somebody may have accepted that one before. */
  deposit?: BankMoney;
  /** Money that the service sends to the bank. Its lines depend on where that money lies, and are made while it is posted. */
  payout?: Payout;
}

export interface PaidEntry extends Pick<ConnectorEntry, 'external_type' | 'external_id'> {
  cents: number;
}

export interface BankMoney {
  accountId: number;
  cents: number;
}

export interface ConnectorLine {
  account_id: number;
  /** Debits are above 0, credits below. */
  cents: number;
  memo?: string;
  /** The money itself; the other lines say what it was for. */
  isMoney?: true;
}

export interface PaymentPart {
  /** Every name under which services know the payment. */
  names: readonly string[];
  /** By these the company's own gateway may know it beside that: a subscription, an invoice, a refund. */
  alsoKnownAs?: readonly string[];
  /** The company's own gateway says that it has recorded this. */
  isOwn?: boolean;
  accountId: number;
  cents: number;
  /** What the service has kept, where it says so before it pays out. */
  feeCents?: number | null;
  /** The first day on which a payout may contain it. */
  availableOn?: string | null;
}

export interface Payout {
  /** The service's name. */
  label: string;
  bankAccountId: number;
  clearingAccountId: number;
  feeAccountId: number;
  /** What reached the bank. */
  netCents: number;
  /** What it consists of; null where the service doesn't say: then it is whatever was waiting. */
  items: readonly PayoutItem[] | null;
}

export interface PayoutItem {
  /** 'other' belongs to no sale, such as a dispute: it stays visible on the clearing account. */
  kind: 'sale' | 'refund' | 'other';
  /** Of the payment. */
  names: readonly string[];
  /** Of a refund. */
  refundId?: string;
  grossCents: number;
  feeCents: number;
  /** For the entry, where people have to look after it. */
  description: string;
}

export interface PostedRecord {
  companyId: number;
  connection: ConnectionRow;
  entry: ConnectorEntry;
  transactionId: number;
}

export interface StockSale {
  /** The same for whatever reports this sale, so that its goods move once. */
  key: string;
  lines: readonly SaleLine[];
}

export interface SaleLine {
  /** Within its sale. */
  uid: string;
  /** Of the product there. */
  external_id: string | null;
  sku: string | null;
  name: string;
  alt_names: readonly string[];
  /** Below 0 for goods that came back. */
  quantity: number;
}

/** Marks what was paid without money, by which refunds know the whole of a sale. */
export const paidByGiftCard = 'Paid by gift card';

export const nothingToPost: Built = { ok: true, entries: [] };

export const refuse = (reason: string, message: string): Refused => ({ ok: false, reason, message });

export const refuseForNow = (reason: string, message: string): Refused => ({
  ...refuse(reason, message),
  isPassing: true,
});

/** The last guard of every builder: lines that don't balance are never made to. Lines over nothing are left out. */
export function finish(entry: ConnectorEntry): BuildResult {
  const lines = entry.lines.filter((line) => line.cents !== 0);
  if (lines.reduce((sum, line) => sum + line.cents, 0) !== 0)
    return refuse('unbalanced', 'Refused to post: debits and credits did not balance.');
  return lines.length === 0 ? nothingToPost : { ok: true, entries: [{ ...entry, lines }] };
}

/** For `resolveCustomers`: the customers of entries, by what the service calls its clients. */
export const customersOf = (
  entries: readonly ConnectorEntry[],
  customers: ReadonlyMap<string, number>,
): Map<ConnectorEntry, number> =>
  new Map(
    entries.flatMap((entry) => {
      const customer = customers.get(entry.customer_external_id ?? '');
      return customer ? [[entry, customer] as const] : [];
    }),
  );

/** The active ones of a company. */
export async function readConnections(client: Runner, companyId: number, slug: string): Promise<ConnectionRow[]> {
  const { rows } = await client.query<ConnectionRow>(
    `SELECT id, company_id, provider_slug, status, display_name, external_account, relay_install_id, access_token_encrypted,
       settings, activated_at
     FROM integration_connections WHERE company_id = $1 AND provider_slug = $2 AND status = 'active' ORDER BY id`,
    [companyId, slug],
  );
  return rows;
}

export function findHandler({ handlers }: Connector, { event_type }: { event_type: string }): Handler | undefined {
  const type = event_type.trim().toLowerCase();
  return Object.hasOwn(handlers, type) ? handlers[type] : undefined;
}

const longestId = 500;

/** The id of the record that an event is about, or null. No index takes what is longer than any service's ids. */
export function recordIdOf({ externalIdOf }: Connector, payload: Fields, handler: Handler): string | null {
  const id = payload.needed_record ?? externalIdOf(payload, handler);
  return id && id.length <= longestId ? id : null;
}

export const withoutIdentifier = refuse(
  'no_identifier',
  'This notification arrived without an identifier, so there was nothing to look up.',
);
