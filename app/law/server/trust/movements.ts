// Money that comes in for a client, is paid out for them or back to them, and corrections of their ledger.
import { readAmount, readCents, readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { readId, readReference } from '../../../frame/server/routes.ts';
import type { TrustPosted } from '../../common/trust.ts';
import { getTrustClientBalance, readAvailable, readUncovered, takeFrom } from './clients-money.ts';
import {
  nameParties,
  type TrustDetails,
  type TrustParties,
  validateTrustPosting,
  type WrittenTrustPosting,
  writeTrustPosting,
} from './posting.ts';

/** A retainer, a settlement or whatever else a client's money is, on its way into the trust account. */
export async function depositToTrust(client: Transaction, author: Author, body: unknown): Promise<TrustPosted> {
  // Fields are read and refused before openParties takes the client's lock, so a faulty form holds
  // up nobody.
  const request = readMovement(body);
  const cents = requireAmount(request.fields.amount);
  const parties = await openParties(client, author, request);
  const { memo, source_of_funds, reference_number, check_number } = request.details;
  // The bank is debited and the liability to clients credited with the same cents, so the journal
  // entry balances. A deposit goes to a single place, the given matter or none, and needs one
  // ledger entry.
  const posted = await writeTrustPosting(client, author, parties, {
    date: request.date,
    journal: {
      type: 'Trust Deposit',
      description: `Trust deposit - ${nameParties(parties)}`,
      reference: reference_number ?? check_number,
      lines: [
        {
          account_id: parties.trustAccountId,
          debit: centsToDecimal(cents),
          memo: memo ?? `Trust deposit${source_of_funds ? ` (${source_of_funds})` : ''}`,
        },
        {
          account_id: parties.liabilityId,
          credit: centsToDecimal(cents),
          memo: `Held in trust for ${parties.customerName}`,
        },
      ],
    },
    entries: [{ ...request.details, type: 'deposit', matter_id: request.matterId, cents }],
  });
  return answerPosting(
    client,
    author,
    parties,
    posted,
    `Trust deposit $${centsToDecimal(cents)} for ${nameParties(parties)}`,
  );
}

/**
 * The keys are the entry types written to the ledger and the values that payOutOfTrust accepts.
 * The name goes into descriptions and the audit summary, the type into the journal entry.
 */
const outflows = {
  disbursement: { name: 'Trust disbursement', type: 'Trust Disbursement' },
  refund_to_client: { name: 'Trust refund', type: 'Trust Refund' },
} as const;

/** Pays somebody else from a client's money, or gives the client back what is left. */
export async function payOutOfTrust(
  client: Transaction,
  author: Author,
  type: keyof typeof outflows,
  body: unknown,
): Promise<TrustPosted> {
  const request = readMovement(body);
  const cents = requireAmount(request.fields.amount);
  const parties = await openParties(client, author, request);
  // A request that names a matter may use that matter's money alone. Without one, the money held
  // for no matter goes first and the client's other money can follow.
  const source = request.matterId === null ? { first: null } : { only: request.matterId };
  const staying = await readUncovered(client, parties);
  const available = await readAvailable(client, parties, request.date, source, staying);
  // The callback words the refusal when the available money doesn't reach the amount. Otherwise
  // the parts say how much comes from which place, and each becomes a ledger entry below.
  const parts = takeFrom(available, cents, (held) => tooLittle(parties, held, request.date));
  const { name, type: entryType } = outflows[type];
  // A refund without a payee is made out to the client. A disbursement without one keeps null, and
  // its bank line then has no memo unless the form gave one.
  const payee = request.details.payee ?? (type === 'refund_to_client' ? parties.customerName : null);
  const details = { ...request.details, payee };
  const posted = await writeTrustPosting(client, author, parties, {
    date: request.date,
    journal: {
      type: entryType,
      description: `${name} - ${nameParties(parties)}`,
      reference: details.check_number ?? details.reference_number,
      lines: linesOut(parties, cents, details.memo ?? (payee && `Paid to ${payee}`)),
    },
    entries: parts.map((part) => ({ ...details, ...part, type })),
  });
  return answerPosting(
    client,
    author,
    parties,
    posted,
    `${name} $${centsToDecimal(cents)} for ${nameParties(parties)}`,
  );
}

/** Corrects whose the money is that lies in the account. The books stay as they are. */
export async function adjustTrust(client: Transaction, author: Author, body: unknown): Promise<TrustPosted> {
  const request = readMovement(body);
  const { memo } = request.details;
  // No journal entry stands behind an adjustment, so the reason has to be kept in the ledger entry
  // and the audit summary.
  if (!memo) throw badRequest('memo (reason) is required for a trust adjustment');
  // The amount may be negative here, which is why requireAmount isn't used. The check below
  // refuses both an unreadable amount and zero.
  const cents = readCents(request.fields.amount);
  if (!cents) throw badRequest('amount must be a non-zero number');
  const parties = await openParties(client, author, request);
  // Without a journal, writeTrustPosting leaves the books untouched and returns a null
  // transactionId. Adding 50.00 to ledgers of 575.00 makes them 625.00 while the books stay at
  // 575.00.
  const posted = await writeTrustPosting(client, author, parties, {
    date: request.date,
    entries: (await placesOfAdjustment(client, parties, request, cents)).map((part) => ({
      ...part,
      type: 'adjustment',
      memo,
    })),
  });
  const amount = `${cents > 0 ? '+' : ''}$${centsToDecimal(cents)}`;
  const summary = `Trust adjustment ${amount} for ${parties.customerName}: ${memo}`;
  return answerPosting(client, author, parties, posted, summary);
}

/**
 * Money added goes to the one place named. Money taken away is drawn from what is there, like a
 * payment, so it may be split over several places and can't exceed what is held.
 */
async function placesOfAdjustment(
  client: Transaction,
  parties: TrustParties,
  { matterId, date }: Movement,
  cents: number,
) {
  if (cents > 0) return [{ matter_id: matterId, cents }];
  const source = matterId === null ? { first: null } : { only: matterId };
  const available = await readAvailable(client, parties, date, source);
  const below = (held: string) =>
    `Adjustment would push ${parties.customerName}'s trust balance below zero (current: ${held}).`;
  // takeFrom works with positive amounts, so the sign is turned on the way in and back on the way
  // out: -3000 cents are sought as 3000, and a part of 3000 is recorded as -3000.
  return takeFrom(available, -cents, below).map((part) => ({ ...part, cents: -part.cents }));
}

/** The lines of money that leaves the bank account, and isn't owed to the client any more. */
export function linesOut(parties: TrustParties, cents: number, memo: string | null) {
  const amount = centsToDecimal(cents);
  // The reverse of a deposit: the bank is credited and the liability debited. insertTrustJournal
  // finds the bank line by its account id and counts its credit as a negative move, so 400.00 paid
  // out is noted as -40000 cents.
  return [
    { account_id: parties.trustAccountId, credit: amount, memo },
    { account_id: parties.liabilityId, debit: amount, memo: `Paid from the money of ${parties.customerName}` },
  ];
}

/**
 * A matter narrows the sentence to the money held for it; with null it speaks of the client as a
 * whole. The date keeps its leading zeros, so 2027-02-15 reads 02/15/2027.
 */
export function tooLittle({ customerName, matter }: TrustParties, held: string, date: string): string {
  const [year, month, day] = date.split('-');
  const whose = matter ? `${customerName} has ${held} for ${matter.matter_number}` : `${customerName} has ${held}`;
  return `${whose} in this trust account that can be paid out on ${month}/${day}/${year}. No client's trust balance may go below zero.`;
}

interface Movement {
  fields: Record<string, unknown>;
  trustAccountId: number;
  customerId: number;
  /**
   * Null when the form names no matter; such money is held for the client in general.
   */
  matterId: number | null;
  date: string;
  details: TrustDetails;
}

/**
 * Looks at the form alone, without a query: whether the account, client and matter exist and
 * belong together is for openParties to find out. The invoice and the notice method stay null, as
 * payInvoiceFromTrust fills those in for transfers.
 */
function readMovement(body: unknown): Movement {
  const fields = fieldsOf(body);
  const [trustAccountId, customerId] = [readId(fields.trust_account_id), readId(fields.customer_id)];
  if (!trustAccountId || !customerId) throw badRequest('trust_account_id and customer_id are required');
  return {
    fields,
    trustAccountId,
    customerId,
    matterId: readReference(fields.matter_id),
    date: readPostingDate(fields.entry_date),
    details: {
      related_invoice_id: null,
      check_number: readText(fields.check_number),
      reference_number: readText(fields.reference_number),
      source_of_funds: readText(fields.source_of_funds),
      payee: readText(fields.payee),
      memo: readText(fields.memo),
      notice_method: null,
    },
  };
}

/** The day that a form says, or today. */
export function readPostingDate(value: unknown): string {
  if (isEmptyField(value)) return todayLocal();
  const date = readDate(value);
  // A date that was given but can't be read is refused, not replaced by today, which would post
  // the money on the wrong day.
  if (date === null) throw badRequest('The date must be a day such as 2027-03-31');
  return date;
}

export function requireAmount(value: unknown): number {
  const cents = readAmount(value);
  if (cents === null) throw badRequest('amount must be a positive number');
  return cents;
}

/**
 * Has to run before a balance is read. With 100.00 held and two payments of 80.00 at once, the
 * second waits here until the first one's transaction ends, so they don't both count the same
 * 100.00.
 */
const openParties = (client: Transaction, { companyId }: Author, { trustAccountId, customerId, matterId }: Movement) =>
  validateTrustPosting(client, companyId, trustAccountId, customerId, matterId);

/** What the form is told, once the posting is in the log too. */
export async function answerPosting(
  client: Transaction,
  { companyId, actor }: Author,
  parties: TrustParties,
  { entries, transactionId }: WrittenTrustPosting,
  summary: string,
): Promise<TrustPosted> {
  // The first entry stands for the whole posting, since writeTrustPosting gives it the posting's
  // own id. This relies on the posting having at least one entry.
  const entry = entries[0]!;
  auditChange(client, companyId, actor, 'trust_ledger_entry', entry.id, 'create', summary);
  const { trustAccountId, customerId, matter } = parties;
  // Read on the same transaction, so the balance already includes the entries just written.
  // Without a matter it covers the client's money in this account as a whole.
  const balance = await getTrustClientBalance(companyId, trustAccountId, customerId, matter?.id, client);
  return { id: entry.id, entry, transaction_id: transactionId, client_trust_balance: balance };
}
