// A stand-in for the payment services: it keeps what it is asked for like the real ones, answers repeated requests with
// their first answer, and loses or delays answers when a test says so.
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { setTimeout as delay } from 'node:timers/promises';
import { releaseAfterTests } from './release.ts';
import type { CompanySession } from './session.ts';

/** Any object of the services. */
export type Thing = Record<string, any> & { id: string };

export interface AskedFor {
  method: string;
  path: string;
  body: Record<string, any>;
  key: string | undefined;
}

/** 'lost': the work is done, and its answer never arrives. 'down': nothing is done either. */
type Fate = 'lost' | 'down' | 'late' | undefined;

/**
 * Tests hold the same live objects as the server: changing a thing, a card or the fate between two
 * requests takes effect with the next one.
 */
export interface Gateways {
  /**
   * Filled before the fate is decided, so requests that went down, were refused or were repeated
   * are here as well.
   */
  asked: AskedFor[];
  /**
   * Insertion order matters, because lists are read from it backwards, and its size numbers new
   * ids. Removing an entry would let a later id repeat.
   */
  things: Map<string, Thing>;
  /** Decides what becomes of a request. */
  fate: (asked: AskedFor) => Fate;
  /** Cards that their bank declines, and those whose owner has to confirm. */
  cards: Record<string, 'declined' | 'confirm'>;
  /** The owner confirms the payment at their bank, or fails to; by the secret that the page was given. */
  answerBank(clientSecret: string, isConfirmed?: boolean): void;
  /** What captures of PayPal come to. */
  captureStatus: string;
  /** Somebody pays through a payment link. */
  pay(linkId: string, session?: Record<string, unknown>): Thing;
  add(prefix: string, values: Record<string, unknown>): Thing;
}

/**
 * Takes and gives the smallest unit of a currency: 10000 costs 290 + 30 = 320. Both services
 * charge by it, so tests can expect the same fee.
 */
const feeOf = (amount: number) => Math.round(amount * 0.029) + 30;

export async function startGateways(): Promise<Gateways> {
  const gateways = new StandIn();
  // Only refusals that the services would give are turned into answers further down. Whatever else
  // fails, such as malformed JSON, ends here as a 500 with its stack, so that the caller isn't
  // left hanging.
  const server = createServer((request, response) => {
    gateways.answer(request, response).catch((error: Error) => response.writeHead(500).end(error.stack));
  });
  // Port 0 lets the system choose a free one, so test files can run side by side. The port is
  // known only once the server listens.
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // One server plays all three addresses, and the path of a request tells the services apart. The
  // variables hold for this process and for children that inherit its environment later.
  for (const name of ['STRIPE_API_URL', 'PAYPAL_API_URL', 'PAYPAL_SANDBOX_API_URL']) process.env[name] = address;
  releaseAfterTests(() => {
    // Connections that are kept alive would otherwise hold the server open after the tests.
    server.closeAllConnections();
    server.close();
  });
  return gateways;
}

/** Gives a company both services, paying into Undeposited Funds unless the fields say otherwise. Answers their ids. */
export async function addGateways(
  books: CompanySession,
  fields: object = {},
): Promise<{ stripe: number; paypal: number }> {
  const stripe = { gateway_provider: 'stripe', api_key_public: 'pk_test_1', api_key_secret: 'sk_test_secret' };
  const paypal = { gateway_provider: 'paypal', api_key_public: 'client', api_key_secret: 'paypal-secret' };
  // The fields come last, so they override the defaults of both gateways alike.
  for (const gateway of [stripe, paypal]) await books.post('/api/payment-gateways', { ...gateway, ...fields });
  // The ids come from the list and not from the answers to the posts. If one wasn't created,
  // looking up its id throws here.
  const rows = (await books.get('/api/payment-gateways')).body as { id: number; gateway_provider: string }[];
  const idOf = (provider: string) => rows.find((row) => row.gateway_provider === provider)!.id;
  return { stripe: idOf('stripe'), paypal: idOf('paypal') };
}

/**
 * Thrown from any depth while a request is worked on. `work` turns it into a status and a body,
 * which are remembered under the request's key like a success.
 */
class Refused extends Error {
  readonly status: number;
  readonly answer: object;

  constructor(status: number, answer: object) {
    super('refused');
    this.status = status;
    this.answer = answer;
  }
}

const stripeError = (status: number, type: string, message: string, code?: string) =>
  new Refused(status, { error: { type, message, code } });

/**
 * Leads from the kind in a path to the prefix of its ids, both when creating and when listing. A
 * new object of a kind that isn't named here gets the kind itself as prefix.
 */
const prefixes: Record<string, string> = {
  payment_intents: 'pi',
  payment_links: 'plink',
  prices: 'price',
  products: 'prod',
  subscriptions: 'sub',
};

/**
 * Both services share one store of things and one of answers. A request passes through `answer`,
 * `once` and `work` to `stripe` or `paypal`, while tests call `add`, `pay` and `answerBank`
 * directly.
 */
class StandIn implements Gateways {
  asked: AskedFor[] = [];
  things = new Map<string, Thing>();
  fate: Gateways['fate'] = () => undefined;
  cards: Gateways['cards'] = {};
  captureStatus = 'COMPLETED';
  /**
   * First answers by the key of their request. The key alone counts: a POST that reuses it with
   * another path or body still gets the first answer.
   */
  private readonly answers = new Map<string, { status: number; answer: unknown }>();

  add(prefix: string, values: Record<string, unknown>): Thing {
    // All kinds share one count: after four things the next intent is pi_5, and its charge ch_6.
    const id = `${prefix}_${this.things.size + 1}`;
    const thing = { id, created: Math.floor(Date.now() / 1000), ...values };
    this.things.set(id, thing);
    return thing;
  }

  async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { pathname: path, searchParams } = new URL(request.url!, 'http://localhost');
    const content = await text(request);
    const isJson = request.headers['content-type']?.includes('json');
    // Without content the parameters of the address serve as the body, so filters of a GET are
    // read in the same way as fields of a form.
    const body = isJson
      ? JSON.parse(content || '{}')
      : fieldsOfForm(content ? new URLSearchParams(content) : searchParams);
    // Each service has a header of its own for this. A missing or empty one becomes undefined, so
    // such requests are never taken for repetitions of each other.
    const key = String(request.headers['idempotency-key'] ?? request.headers['paypal-request-id'] ?? '') || undefined;
    const asked = { method: request.method!, path, body, key };
    this.asked.push(asked);
    const fate = this.fate(asked);
    // This has to come before the work: nothing is changed or remembered, so a retry with the same
    // key does the work for the first time.
    if (fate === 'down') return void request.socket.destroy();
    const { status, answer } = this.once(asked);
    // The work is done and remembered by now. A retry with the same key gets that answer and
    // causes no second payment.
    if (fate === 'lost') return void request.socket.destroy();
    // The state has changed before the delay starts, so other requests see the result before this
    // caller does.
    if (fate === 'late') await delay(100);
    response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(answer));
  }

  private once(asked: AskedFor): { status: number; answer: unknown } {
    const known = asked.key && asked.method === 'POST' ? this.answers.get(asked.key) : undefined;
    if (known) return known;
    const answer = this.work(asked);
    // Refusals are kept too, so a declined payment stays declined under its key and needs a new
    // key for another try. An unexpected error skips this line.
    if (asked.key) this.answers.set(asked.key, answer);
    return answer;
  }

  private work({ method, path, body }: AskedFor): { status: number; answer: unknown } {
    try {
      // Drops the empty start and the version: '/v1/payment_intents/pi_1/confirm' leaves
      // payment_intents, pi_1 and confirm.
      const [, , ...steps] = path.split('/');
      // PayPal hands out its tokens below /v1, so the version alone would send that request to the
      // Stripe side.
      const answer =
        path.startsWith('/v2/') || steps[0] === 'oauth2' ? this.paypal(steps, body) : this.stripe(method, steps, body);
      // The copy freezes the answer. Things are changed in place later, and without it a repeated
      // confirmation would show refunds that came after the first one.
      return { status: 200, answer: structuredClone(answer) };
    } catch (error) {
      if (error instanceof Refused) return { status: error.status, answer: error.answer };
      throw error;
    }
  }

  private find(id: string | undefined): Thing {
    const thing = this.things.get(id ?? '');
    if (!thing) throw stripeError(404, 'invalid_request_error', `No such object: ${id}`);
    return thing;
  }

  private list(matches: (thing: Thing) => boolean) {
    // Newest first, as the map keeps the order in which things were added.
    const data = [...this.things.values()].filter(matches).reverse();
    return { object: 'list', data, has_more: false };
  }

  /**
   * The order of the branches counts: kinds with rules of their own come before the general ones,
   * which go by method, id and step.
   */
  private stripe(method: string, [kind, id, step]: string[], body: Record<string, any>): unknown {
    if (kind === 'account')
      return { id: 'acct_1', email: 'shop@example.org', business_profile: { name: 'Harbour Shop' } };
    if (kind === 'checkout')
      return this.list((thing) => thing.payment_link === body.payment_link && thing.id.startsWith('cs'));
    if (kind === 'refunds')
      return method === 'GET'
        ? this.list((thing) => thing.object === 'refund' && isAskedFor(body, 'payment_intent', thing.payment_intent))
        : this.refund(body);
    if (kind === 'payment_methods') return this.card(id!, step, body);
    if (kind === 'invoice_payments')
      return this.list((thing) => thing.invoice === body.invoice && thing.id.startsWith('inpay'));
    if (kind === 'invoices' && !id)
      return this.list(
        ({ id, parent }) =>
          id.startsWith('in_') && isAskedFor(body, 'subscription', parent?.subscription_details?.subscription),
      );
    if (method === 'GET' && !id) return this.list((thing) => thing.id.startsWith(`${prefixes[kind!]}_`));
    if (method === 'GET') return this.find(id);
    if (step === 'confirm') return this.confirm(this.find(id), body);
    if (step === 'cancel') return this.cancel(this.find(id));
    // The object stays in the store, so it can still be fetched and shows that it was canceled.
    if (method === 'DELETE') return Object.assign(this.find(id), { status: 'canceled' });
    // Only the top level is merged: a nested object such as metadata replaces the earlier one
    // whole.
    if (id) return Object.assign(this.find(id), numbered(body));
    // The size is read before `add` stores the link, so both get the same number: plink_4 has an
    // address that ends in /4.
    const url = kind === 'payment_links' ? { url: `https://pay.example/${this.things.size + 1}`, active: true } : {};
    const status = kind === 'payment_intents' ? { status: 'requires_payment_method' } : {};
    return this.add(prefixes[kind!] ?? kind!, { ...numbered(body), ...url, ...status });
  }

  /** A card that was attached pays for its customer, and for nobody else. */
  private card(id: string, step: string | undefined, { customer }: Record<string, any>): Thing {
    // A card needs no creation: the first mention of an id stores it, without an owner.
    const card = this.things.get(id) ?? { id, object: 'payment_method', customer: null };
    this.things.set(id, card);
    if (step !== 'attach') return card;
    if (card.customer) throw stripeError(400, 'invalid_request_error', 'The payment method was attached before.');
    return Object.assign(card, { customer });
  }

  private confirm(intent: Thing, { payment_method, error_on_requires_action }: Record<string, any>): Thing {
    refuseIfOver(intent);
    // Cards that nobody has attached, or that the store doesn't know, have no owner and pay for
    // any intent.
    const owner = this.things.get(payment_method)?.customer;
    if (owner && owner !== intent.customer)
      throw stripeError(400, 'invalid_request_error', 'The payment method belongs to a customer: name them.');
    const card = this.cards[payment_method];
    // `decline` always throws, so nothing below runs for a declined card.
    if (card === 'declined') this.decline(intent, 'Your card was declined.', 'card_declined');
    if (card === 'confirm' && error_on_requires_action)
      this.decline(intent, 'Authentication is required.', 'authentication_required');
    if (card !== 'confirm') return this.succeed(intent);
    return Object.assign(intent, { status: 'requires_action', payment_method, client_secret: `${intent.id}_secret` });
  }

  private decline(intent: Thing, message: string, code: string): never {
    // The intent is changed before the refusal is thrown. It is not over, so it can be confirmed
    // again with another card.
    Object.assign(intent, { status: 'requires_payment_method', last_payment_error: { code } });
    throw stripeError(402, 'card_error', message, code);
  }

  private cancel(intent: Thing): Thing {
    refuseIfOver(intent);
    return Object.assign(intent, { status: 'canceled' });
  }

  answerBank(clientSecret: string, isConfirmed = true): void {
    const intent = this.find(clientSecret.replace('_secret', ''));
    // A second answer of the bank does nothing, so no second charge arises.
    if (intent.status !== 'requires_action') return;
    if (isConfirmed) this.succeed(intent);
    else Object.assign(intent, { status: 'requires_payment_method', last_payment_error: { code: 'not_confirmed' } });
  }

  private succeed(intent: Thing): Thing {
    const balance_transaction = {
      id: `txn_${intent.id}`,
      fee: feeOf(intent.amount),
      currency: intent.currency,
      exchange_rate: null,
    };
    const charge = this.add('ch', {
      balance_transaction,
      payment_method_details: { type: 'card' },
      payment_intent: intent.id,
      amount_refunded: 0,
    });
    // The intent holds the very charge that is in the store, so a refund that updates it shows in
    // both places.
    return Object.assign(intent, { status: 'succeeded', amount_received: intent.amount, latest_charge: charge });
  }

  private refund(body: Record<string, any>): Thing {
    const { amount, payment_intent, charge } = numbered(body);
    const paid = this.find(payment_intent ?? charge);
    // Refunds add up: of 10000 paid, 4000 and then 6000 pass, but 7000 after 4000 makes 11000 and
    // is refused. A refusal comes before the total is written and leaves it as it was.
    const refunded = (paid.refunded ?? 0) + amount;
    if (refunded > paid.amount)
      throw stripeError(400, 'invalid_request_error', 'Refund amount is greater than unrefunded amount');
    paid.refunded = refunded;
    if (paid.latest_charge) paid.latest_charge.amount_refunded = refunded;
    return this.add('re', { ...numbered(body), status: 'succeeded', object: 'refund' });
  }

  pay(linkId: string, session: Record<string, unknown> = {}): Thing {
    const link = this.find(linkId);
    // Items sent by a form arrive as an object with the keys 0, 1 and so on. Their amounts are
    // still text, since `numbered` converts the top level only.
    const items = Object.values(link.line_items as Record<string, any>);
    const amount = items.reduce((sum, item) => sum + Number(item.price_data.unit_amount), 0);
    const currency = items[0].price_data.currency;
    link.restrictions = { completed_sessions: { limit: 1, count: 1 } };
    // What the link holds for its payments, such as metadata, passes to the intent.
    const payment_intent = this.succeed(this.add('pi', { amount, currency, ...link.payment_intent_data }));
    const paid = { payment_link: linkId, payment_status: 'paid', amount_total: amount, currency, payment_intent };
    return this.add('cs', { ...paid, ...session });
  }

  private paypal([kind, ...steps]: string[], body: Record<string, any>): unknown {
    if (kind === 'oauth2') return { access_token: 'token', expires_in: 3600 };
    if (kind === 'payments') {
      const [, captureId] = steps;
      return this.add('PPR', { status: 'COMPLETED', capture: captureId, amount: body.amount });
    }
    const [, orderId, step] = steps;
    if (!orderId) return this.add('ORDER', { status: 'CREATED', purchase_units: body.purchase_units });
    const order = this.find(orderId);
    if (step !== 'capture') return order;
    const unit = order.purchase_units[0];
    // The payments mark an order as captured. A repetition with the same key never gets here; one
    // with another key is refused.
    if (unit.payments)
      throw new Refused(422, { name: 'UNPROCESSABLE_ENTITY', details: [{ issue: 'ORDER_ALREADY_CAPTURED' }] });
    // PayPal's amounts are decimal text: '100.00' becomes 10000, costs 320 and is written as
    // '3.20'.
    const fee = {
      value: (feeOf(Number(unit.amount.value) * 100) / 100).toFixed(2),
      currency_code: unit.amount.currency_code,
    };
    const capture = {
      status: this.captureStatus,
      amount: unit.amount,
      seller_receivable_breakdown: { paypal_fee: fee },
    };
    unit.payments = { captures: [this.add('CAPTURE', capture)] };
    // The order is completed whatever `captureStatus` says; only the capture inside carries that
    // status.
    return Object.assign(order, { status: 'COMPLETED' });
  }
}

function refuseIfOver({ id, status }: Thing): void {
  // Only payment intents can be over in this sense; objects with other prefixes pass.
  if (!id.startsWith('pi_') || !['succeeded', 'canceled'].includes(status)) return;
  throw stripeError(400, 'invalid_request_error', `It is ${status} already`, 'payment_intent_unexpected_state');
}

/** Lists hold everything of their kind unless they are asked for less. */
const isAskedFor = (asked: Record<string, any>, name: string, value: unknown) =>
  asked[name] === undefined || asked[name] === value;

/** Forms carry numbers as text. */
function numbered(body: Record<string, any>): Record<string, any> {
  // Whole numbers only: '1250' becomes 1250, while '12.50', '-5' and nested objects stay as they
  // are.
  const entries = Object.entries(body).map(([name, value]) => [name, /^\d+$/.test(value) ? Number(value) : value]);
  return Object.fromEntries(entries);
}

/** 'metadata[corvanta]=1' as an object within the object; numbered parts as one with these numbers. */
function fieldsOfForm(form: URLSearchParams): Record<string, any> {
  const fields: Record<string, any> = {};
  for (const [name, value] of form) {
    // 'line_items[0][price_data]' gives line_items, 0 and price_data. The filter removes the empty
    // piece after the last bracket.
    const steps = name.split(/[[\]]+/).filter(Boolean);
    let place = fields;
    for (const step of steps.slice(0, -1)) place = place[step] ??= {};
    place[steps.at(-1)!] = value;
  }
  return fields;
}
