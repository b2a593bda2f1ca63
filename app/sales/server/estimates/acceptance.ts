// Signing and declining estimates. The token of the link is the signer's only credential; it names one estimate, and with it
// the company. Of several people who sign at once, one does.
import { createHash } from 'node:crypto';
import { readDocumentLines } from '../../../documents/server/document-reads.ts';
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { database, query, type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { updateRow } from '../../../frame/server/rows.ts';
import {
  type AcceptanceEvent,
  DEFAULT_ACCEPTANCE_TERMS,
  type PublicEstimate,
  type SignatureType,
  signatureTypes,
} from '../../common/acceptance.ts';
import type { EstimateLine } from '../../common/estimates.ts';
import { mailSignedCopy } from '../document-mails.ts';
import { readSchedule } from '../payment-schedule.ts';
import { estimateKind } from './estimate-kind.ts';

/** An estimate with whom its link shows as customer and company. */
export interface SignedEstimate
  extends Omit<PublicEstimate, 'items' | 'scheduleItems' | 'acceptance_terms'>,
    Record<string, unknown> {
  id: number;
  company_id: number;
  /**
   * Null as long as the estimate has no link.
   */
  acceptance_token: string | null;
  /**
   * Null for a link that doesn't expire.
   */
  acceptance_token_expires_at: Date | null;
  /**
   * Null where the company has no terms of its own; `termsOf` then supplies the default.
   */
  company_acceptance_terms: string | null;
}

/**
 * What a signer hands in, after checking. `readSignature` lets no empty name through, while email
 * and title may be missing.
 */
export interface Signature {
  name: string;
  email: string | null;
  title: string | null;
  type: SignatureType;
  /** A picture as a data URL. */
  picture: string | null;
  /**
   * The terms as the signer's page sent them, or null if it sent none; `recordAcceptance` then
   * stores the company's.
   */
  terms: string | null;
}

/**
 * Nothing here is mandatory: a customer may decline without name or reason.
 */
export interface Decline {
  name: string | null;
  email: string | null;
  reason: string | null;
}

/** From where and when somebody answered. */
export interface AnswerOrigin {
  ip: string | null;
  userAgent: string | null;
  at: Date;
}

/**
 * The company's terms get a name of their own, because the estimate has a column
 * `acceptance_terms_text` too, with the terms that were signed. Under the same name one would
 * overwrite the other in the row object.
 */
const withParties = `
  SELECT estimates.*, customer.customer_name, customer.email AS customer_email, customer.address AS billing_address,
    customer.city AS billing_city, customer.state AS billing_state, customer.zip AS billing_zip,
    company.name AS company_name, company.email AS company_email, company.phone AS company_phone,
    company.website AS company_website, company.address AS company_address, company.city AS company_city,
    company.state AS company_state, company.zip AS company_zip,
    company.acceptance_terms_text AS company_acceptance_terms
  FROM estimates JOIN customers customer ON customer.id = estimates.customer_id
    JOIN companies company ON company.id = estimates.company_id`;

/**
 * Searches across all companies, since the visitor has nothing but the token. Links of a company
 * that isn't active count as not found. Nothing is locked, so this serves for showing; answers go
 * through `holdByToken`.
 */
export async function fetchEstimateByToken(token: string): Promise<SignedEstimate | null> {
  const { rows } = await query<SignedEstimate>(`${withParties} WHERE acceptance_token = $1 AND company.is_active`, [
    token,
  ]);
  return rows[0] ?? null;
}

/**
 * For staff: the company comes from the caller, and an estimate of another company is refused just
 * like one that doesn't exist.
 */
export async function fetchEstimateToSign(companyId: number, id: number): Promise<SignedEstimate> {
  const { rows } = await query<SignedEstimate>(`${withParties} WHERE estimates.id = $1 AND estimates.company_id = $2`, [
    id,
    companyId,
  ]);
  if (!rows[0]) throw notFound('Estimate not found');
  return rows[0];
}

export async function readPublicEstimate(token: string): Promise<PublicEstimate> {
  const estimate = await fetchEstimateByToken(token);
  // Only a missing or expired link is refused. An estimate that is answered already can still be
  // viewed, and its status tells the page so.
  return publicView(requireOpenLink(estimate));
}

/** Only what is named here leaves the company. */
const publicColumns = [
  ...(['estimate_number', 'estimate_date', 'expiration_date', 'status', 'currency', 'notes'] as const),
  ...(['subtotal', 'tax_amount', 'discount_amount', 'total_amount'] as const),
  ...(['accepted_at', 'accepted_by_name', 'declined_at'] as const),
  ...(['customer_name', 'customer_email', 'billing_address', 'billing_city', 'billing_state', 'billing_zip'] as const),
  ...(['company_name', 'company_email', 'company_phone', 'company_website'] as const),
  ...(['company_address', 'company_city', 'company_state', 'company_zip'] as const),
];

/**
 * The row holds all columns of the estimate, the token among them, so estimate, lines and draws
 * are each cut down to named fields. A column added to a table stays inside until it is listed
 * here.
 */
export async function publicView(estimate: SignedEstimate): Promise<PublicEstimate> {
  const lines = await readDocumentLines<EstimateLine>(database, estimateKind, estimate.id);
  const draws = await readSchedule(database, estimate.company_id, 'estimate', estimate.id);
  return {
    ...pick(estimate, publicColumns),
    items: lines.map((line) =>
      pick(line, ['line_type', 'description', 'quantity', 'unit_price', 'amount', 'from_group_id']),
    ),
    scheduleItems: draws.map((draw) => pick(draw, ['label', 'amount', 'due_date', 'due_condition', 'status'])),
    acceptance_terms: termsOf(estimate),
  };
}

function pick<Row extends object, Key extends keyof Row>(row: Row, keys: readonly Key[]): Pick<Row, Key> {
  return Object.fromEntries(keys.map((key) => [key, row[key]])) as Pick<Row, Key>;
}

export async function acceptByToken(
  token: string,
  body: unknown,
  origin: AnswerOrigin,
): Promise<{ message: string; accepted_at: Date; signature_hash: string }> {
  // Read before the transaction starts, so that a faulty body is refused without holding the
  // estimate.
  const signature = readSignature(body);
  return transaction(async (client) => {
    // The row must be held before its state is judged. Of two signers at once, the second waits
    // here, then reads the status that the first has stored and is refused by the next line.
    const estimate = requireOpenLink(await holdByToken(client, token));
    refuseAccepted(estimate);
    // Sending the estimate again clears `declined_at` and thereby opens the way to a signature.
    if (estimate.declined_at) throw badRequest('This estimate was already declined.');
    refuseOtherTerms(estimate, signature.terms);
    const signature_hash = await recordAcceptance(client, estimate, signature, origin);
    return { message: 'Estimate accepted', accepted_at: origin.at, signature_hash };
  });
}

export async function declineByToken(token: string, body: unknown, origin: AnswerOrigin): Promise<void> {
  const fields = fieldsOf(body);
  const decline = { name: readLine(fields.name), email: readLine(fields.email), reason: readLong(fields.reason) };
  await transaction(async (client) => {
    // Takes the same hold as signing, so an acceptance and a refusal that arrive together can't
    // both go through: once accepted, the estimate can't be declined.
    const estimate = requireOpenLink(await holdByToken(client, token));
    refuseAccepted(estimate);
    await recordDecline(client, estimate, decline, origin);
  });
}

/**
 * Just the columns that `holdByToken` reads, which is all that recording an answer needs.
 */
export type AnsweredEstimate = Pick<
  SignedEstimate,
  | 'id'
  | 'company_id'
  | 'status'
  | 'total_amount'
  | 'accepted_at'
  | 'declined_at'
  | 'acceptance_token_expires_at'
  | 'company_acceptance_terms'
>;

/** The estimate that a link names, kept from other answers until the transaction ends. */
export async function holdByToken(client: Transaction, token: string): Promise<AnsweredEstimate | null> {
  // The company is reached by subqueries instead of a join, so that only the estimate's row is
  // locked and not the company's. NO KEY UPDATE makes other answers wait, but still lets rows be
  // inserted that refer to the estimate.
  const { rows } = await client.query<AnsweredEstimate>(
    `SELECT id, company_id, status, total_amount, accepted_at, declined_at, acceptance_token_expires_at,
       (SELECT acceptance_terms_text FROM companies WHERE id = company_id) AS company_acceptance_terms
     FROM estimates
     WHERE acceptance_token = $1 AND EXISTS (SELECT FROM companies WHERE id = company_id AND is_active)
     FOR NO KEY UPDATE`,
    [token],
  );
  return rows[0] ?? null;
}

/** Records the signature on an estimate that the caller holds. One that was billed meanwhile stays converted. */
export async function recordAcceptance(
  client: Transaction,
  estimate: AnsweredEstimate,
  signature: Signature,
  { ip, userAgent, at }: AnswerOrigin,
): Promise<string> {
  // Uses the same moment that is stored as `accepted_at`, and the total of the held row, so the
  // hash can be computed again from what the estimate keeps.
  const hash = computeAcceptanceHash(estimate.id, estimate.total_amount, at, ip, signature.name);
  // The terms are copied onto the estimate, so a later change of the company's settings doesn't
  // alter what was agreed.
  await updateRow(client, 'estimates', estimate.company_id, estimate.id, {
    status: estimate.status === 'converted' ? 'converted' : 'accepted',
    accepted_at: at,
    accepted_by_name: signature.name,
    accepted_by_email: signature.email,
    accepted_by_title: signature.title,
    signature_type: signature.type,
    signature_data: signature.picture,
    signature_ip: ip,
    signature_user_agent: userAgent,
    signature_hash: hash,
    acceptance_terms_text: signature.terms ?? termsOf(estimate),
    updated_at: new Date(),
  });
  const details = { signature_type: signature.type, hash };
  // Written in the same transaction as the estimate, so there is no signature without its event
  // and no event without a signature.
  await addEvent(client, estimate, 'accepted', signature, { ip, userAgent, at }, details);
  // Not waited for: the signer's page need not know how slow a mail server is.
  client.afterCommit(() => void mailSignedCopy(estimate.company_id, estimate.id, signature.email));
  return hash;
}

export async function recordDecline(
  client: Transaction,
  estimate: AnsweredEstimate,
  decline: Decline,
  origin: AnswerOrigin,
): Promise<void> {
  // The estimate says 'rejected' where the event says 'declined'. Name and email of whoever
  // declined are kept only in the event.
  await updateRow(client, 'estimates', estimate.company_id, estimate.id, {
    status: estimate.status === 'converted' ? 'converted' : 'rejected',
    declined_at: origin.at,
    decline_reason: decline.reason,
    updated_at: new Date(),
  });
  await addEvent(client, estimate, 'declined', decline, origin, { reason: decline.reason });
}

/**
 * Only null gives way to the default text.
 */
function termsOf({ company_acceptance_terms: own }: Pick<SignedEstimate, 'company_acceptance_terms'>): string {
  return own ?? DEFAULT_ACCEPTANCE_TERMS;
}

/** Pages send back the terms that they have shown. What a signer has written instead, the company never offered. */
function refuseOtherTerms(estimate: AnsweredEstimate, sent: string | null): void {
  // White space doesn't count, since a page may break lines differently: 'Half in' and 'advance'
  // on two lines and 'Half in advance' on one both become 'Halfinadvance'.
  const letters = (text: string | null) => text?.replace(/\s+/g, '');
  // The company's terms go through `readLong` as the sent ones did. Without that, terms beyond
  // 20,000 characters would never match, as only the sent text would be cut. A page that sent no
  // terms passes.
  if (sent !== null && letters(sent) !== letters(readLong(termsOf(estimate))))
    throw badRequest('These are no longer the terms of this estimate. Please load the page again and read them.');
}

/** Proves later that total, time, place and signer are those of the signature. */
export function computeAcceptanceHash(id: number, total: string, at: Date, ip: string | null, name: string): string {
  // JSON keeps the values apart and tells a missing address from the text 'null'. Order and format
  // must stay as they are: any change gives other hashes, and those stored earlier could no longer
  // be confirmed.
  const values = JSON.stringify([id, total, at.toISOString(), ip, name]);
  return createHash('sha256').update(values).digest('hex');
}

/**
 * Newest first, with the id deciding between events of the same moment. A null id matches nothing
 * and gives an empty list.
 */
export async function readAcceptanceEvents(companyId: number, estimateId: number | null): Promise<AcceptanceEvent[]> {
  const { rows } = await query<AcceptanceEvent>(
    `SELECT id, event_type, actor_name, actor_email, ip_address, user_agent, details, created_at
     FROM estimate_acceptance_events WHERE estimate_id = $1 AND company_id = $2 ORDER BY created_at DESC, id DESC`,
    [estimateId, companyId],
  );
  return rows;
}

function readSignature(body: unknown): Signature {
  const fields = fieldsOf(body);
  const name = readLine(fields.name);
  if (!name) throw badRequest('Name is required to sign.');
  // Returns the entry of the list instead of the sent value, which gives it the type
  // `SignatureType` without a cast.
  const type = signatureTypes.find((each) => each === fields.signature_type);
  if (!type) throw badRequest('Invalid signature method.');
  // Only a ticked box may come without a picture. If one is sent along with it all the same, it
  // has to pass the check below.
  if (type !== 'checkbox_only' && isEmptyField(fields.signature_data)) throw badRequest('Signature is required.');
  const picture = readPicture(fields.signature_data);
  if (!picture && !isEmptyField(fields.signature_data))
    throw badRequest('The signature must be a PNG or JPEG picture of at most 300 KB.');
  const [email, title, terms] = [readLine(fields.email), readLine(fields.title), readLong(fields.terms_text)];
  return { name, email, title, type, picture, terms };
}

/**
 * Counted in characters of the data URL. Base64 takes 4 characters for 3 bytes, so 400,000 of them
 * hold about 300,000 bytes, the 300 KB of the refusal.
 */
const longestPicture = 400_000;

/** A stranger's picture is shown to the company later, so it is one of these or none. */
export function readPicture(value: unknown): string | null {
  // The length is tested first, so the pattern never runs over a huge text. The data must begin as
  // its declared type does, and then consist of base64 characters alone, so no quote or space can
  // slip into a page with it. Other kinds, such as SVG, yield null.
  const isPicture =
    typeof value === 'string' &&
    value.length <= longestPicture &&
    /^data:image\/(?:png;base64,iVBORw0KGgo|jpeg;base64,\/9j\/)[A-Za-z0-9+/]+={0,2}$/.test(value);
  return isPicture ? value : null;
}

/**
 * For single fields such as name, email or browser: at most 200 characters, with null staying
 * null. Longer text is cut, not refused.
 */
export function readLine(value: unknown): string | null {
  return readText(value)?.slice(0, 200) ?? null;
}

/**
 * The same for terms and reasons, with room for 20,000 characters.
 */
export function readLong(value: unknown): string | null {
  return readText(value)?.slice(0, 20_000) ?? null;
}

/**
 * Takes the full row as well as the held one and returns it in its own type, with null ruled out.
 * An unknown token gives 404, an expired one 410. Without an expiry the link stays open.
 */
function requireOpenLink<Estimate extends Pick<SignedEstimate, 'acceptance_token_expires_at'>>(
  estimate: Estimate | null,
): Estimate {
  if (!estimate) throw notFound('Link not found.');
  const expiry = estimate.acceptance_token_expires_at;
  if (expiry && expiry < new Date()) throw new Refusal(410, 'This link has expired.');
  return estimate;
}

function refuseAccepted({ status, accepted_at }: AnsweredEstimate): void {
  // A converted estimate is one that was billed. With `accepted_at` it was signed before and is
  // closed; without, it was billed unsigned and may still be signed, in which case
  // `recordAcceptance` leaves it converted.
  if (status === 'accepted' || (status === 'converted' && accepted_at))
    throw badRequest('This estimate was already accepted.');
}

async function addEvent(
  client: Runner,
  estimate: AnsweredEstimate,
  type: 'accepted' | 'declined',
  actor: Pick<Decline, 'name' | 'email'>,
  origin: AnswerOrigin,
  details: object,
): Promise<void> {
  // Runs on the caller's transaction, so the event disappears with it if that fails. What is
  // special to the kind of answer, such as the hash or the reason, goes into `details` as JSON.
  await client.query(
    `INSERT INTO estimate_acceptance_events
       (company_id, estimate_id, event_type, actor_name, actor_email, ip_address, user_agent, details)
     VALUES ($1, $2, $3, $4, $5, $6, $7, $8)`,
    [
      estimate.company_id,
      estimate.id,
      type,
      actor.name,
      actor.email,
      origin.ip,
      origin.userAgent,
      JSON.stringify(details),
    ],
  );
}
