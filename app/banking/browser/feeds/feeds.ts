// What the page knows of the company's feeds, and what can be done with each of them.
import { askAndSend } from '../../../frame/browser/asked-changes.ts';
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { drawInPlace, html } from '../../../frame/browser/draw.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { isAborted, RequestError, request } from '../../../frame/browser/request.ts';
import { onCompanyChanged, openBooks } from '../../../frame/browser/state.ts';
import type {
  FeedAvailability,
  FeedRefresh,
  LinkableAccount,
  PlaidAccount,
  StripeAccount,
} from '../../common/bank-feeds.ts';
import { type FeedRow, feedRows, isReady, titleOf } from '../../common/feed-rows.ts';
import { announceNewLines } from '../review-notice.ts';
import { feedList } from './feed-list.ts';
import { linkThroughPlaid, linkThroughStripe } from './provider-windows.ts';

type Provider = FeedRow['provider'];

interface Feeds {
  rows: FeedRow[];
  accounts: LinkableAccount[];
  /** Some could not be read, so that nobody takes them for lost. */
  isPartial: boolean;
}

let feeds: Feeds | null = null;
let availability: FeedAvailability | null = null;
/** The feeds that are being synced, as 'stripe 17'. */
const syncing = new Set<string>();
onCompanyChanged(() => {
  feeds = null;
  availability = null;
  part('stripeFCAvailabilityNotice')?.classList.add('hidden');
});

const part = (id: string) => document.getElementById(id);

/** Reads and draws all feeds. Whether US banks can be linked takes the cloud service longer to say. */
export async function loadStripeFCData(): Promise<void> {
  void readAvailability().catch(() => null);
  await loadFeeds();
}

/** Reads and draws the list, where it is on the page. */
export async function loadFeeds(): Promise<void> {
  const list = part('bankFeedsList');
  if (!list) return;
  if (!feeds) drawInPlace(list, html`<p class="text-muted">Loading your bank connections…</p>`);
  const reading = Promise.all([
    readList<StripeAccount>('/api/stripe-fc/accounts'),
    readList<PlaidAccount>('/api/plaid/accounts'),
    readList<LinkableAccount>('/api/bank-feeds/linkable-accounts'),
  ]);
  const answers = await latest(list, reading);
  if (!answers) return;
  const [stripe, plaid, linkable] = answers;
  const isPartial = !stripe || !plaid || !linkable;
  feeds = { rows: feedRows(stripe ?? [], plaid ?? []), accounts: linkable ?? [], isPartial };
  render();
}

/** Null when it could not be read: the others are shown all the same. */
async function readList<Account>(path: string): Promise<Account[] | null> {
  try {
    return (await request<{ accounts: Account[] }>('GET', path)).accounts;
  } catch (error) {
    if (isAborted(error)) throw error;
    return null;
  }
}

/** Asks whether banks can be linked, and says above the list if not. */
export async function readAvailability(): Promise<FeedAvailability> {
  availability = await request<FeedAvailability>('GET', '/api/stripe-fc/availability');
  const { isRegistered, available, isUS, reasonUnavailable } = availability;
  const [notice, button] = [part('stripeFCAvailabilityNotice'), part('stripeFCLinkBtn') as HTMLButtonElement | null];
  if (notice && button) {
    // Companies elsewhere link their banks through the list, and needn't read that this way isn't theirs.
    notice.classList.toggle('hidden', available || (isRegistered && !isUS));
    notice.textContent = reasonUnavailable ?? 'Bank connection service is unavailable.';
    button.classList.toggle('hidden', !isUS || !isRegistered);
    button.disabled = !available;
  }
  for (const id of ['connectBankBtn', 'bankInvitesToggle']) part(id)?.toggleAttribute('disabled', !isRegistered);
  render();
  return availability;
}

function render(): void {
  const list = part('bankFeedsList');
  if (!feeds || !list) return;
  part('syncAllFeedsBtn')?.classList.toggle('hidden', !feeds.rows.some(isReady));
  drawInPlace(
    list,
    feedList({
      ...feeds,
      canConnect: availability?.isRegistered ?? true,
      isSyncing: (row) => syncing.has(keyOf(row.provider, row.id)),
      retry: loadFeeds,
      map: (row, accountId) => map(row.provider, row.id, accountId),
      sync: (row) => sync(row.provider, row.id),
      refreshBalance: (row) => refreshBalance(row.provider, row.id),
      reconnect: (row) => reconnect(row.provider, row.id, row.remoteConnectionId),
      disconnect: (row) => disconnect(row.provider, row.id, titleOf(row)),
    }),
  );
  // A choice that was refused or taken back.
  for (const select of list.querySelectorAll('select')) select.value = select.dataset.linked!;
}

const keyOf = (provider: Provider, id: number) => `${provider} ${id}`;
const pathOf = (provider: Provider, id: number) =>
  `/api/${provider === 'stripe' ? 'stripe-fc' : 'plaid'}/accounts/${id}`;
const findRow = (provider: Provider, id: number) =>
  feeds?.rows.find((row) => row.provider === provider && row.id === id);

/** Says into which ledger account the lines of a feed go. */
export async function map(provider: Provider, id: number, choice: number | string): Promise<void> {
  const account = feeds?.accounts.find((each) => each.id === Number(choice));
  const [bank, books] = [findRow(provider, id)?.currency?.toUpperCase(), account?.currency?.toUpperCase()];
  if (!account) return render();
  const differs = Boolean(bank && books && bank !== books);
  if (differs && !(await agreesToCurrencies(bank!, books!, account.account_name))) return render();
  try {
    const body = { localAccountId: account.id, confirmCurrencyMismatch: differs };
    await request('POST', `${pathOf(provider, id)}/map`, body);
    showNotice('Account linked.', 'success');
  } catch (error) {
    const sentence = error instanceof RequestError && error.body?.message;
    if (sentence) showNotice(sentence, 'error');
    else showFailure(error);
  }
  await loadFeeds();
}

function agreesToCurrencies(bank: string, books: string, accountName: string): Promise<boolean> {
  return confirmDialog({
    title: 'Different currencies',
    message: [
      `This bank account is in ${bank} but "${accountName}" is a ${books} account.`,
      `Importing ${bank} transactions into a ${books} account will make the balance wrong.`,
      'Link them anyway?',
    ].join('\n\n'),
    confirmText: 'Link them anyway',
    danger: true,
  });
}

export async function sync(provider: Provider, id: number): Promise<void> {
  const isUnlinked = findRow(provider, id)?.linkedAccountId === null;
  const count = await bringNewLines(provider, id);
  if (count !== null && isUnlinked)
    showNotice('Choose a ledger account first: until then no transactions will import.', 'warning');
  else if (count !== null) announceLines(count);
  await loadFeeds();
}

/** Syncs all feeds that work and record into an account, one after another. */
export async function syncAll(): Promise<void> {
  const books = openBooks();
  const counts: (number | null)[] = [];
  for (const { provider, id } of feeds?.rows.filter(isReady) ?? []) {
    counts.push(await bringNewLines(provider, id));
    if (books !== openBooks()) return;
  }
  const count = counts.reduce<number>((sum, each) => sum + (each ?? 0), 0);
  // Where one has failed, that has been told.
  if (count > 0 || !counts.includes(null)) announceLines(count);
  await loadFeeds();
}

/** Answers how many lines are new, or null when the user was told why there are none, or is in other books by now. */
async function bringNewLines(provider: Provider, id: number): Promise<number | null> {
  const key = keyOf(provider, id);
  if (syncing.has(key)) return null;
  const books = openBooks();
  syncing.add(key);
  render();
  try {
    const step = provider === 'stripe' ? 'refresh' : 'sync';
    const { staged } = await request<Pick<FeedRefresh, 'staged'>>('POST', `${pathOf(provider, id)}/${step}`);
    return books === openBooks() ? staged : null;
  } catch (error) {
    if (!warnOfBank(error)) showFailure(error);
    return null;
  } finally {
    syncing.delete(key);
    render();
  }
}

function announceLines(count: number): void {
  if (count > 0)
    announceNewLines(`${count} new ${count === 1 ? 'transaction' : 'transactions'} ready to review in Bank Import.`);
  else showNotice('Up to date — no new transactions.', 'info');
}

/** What the bank or the provider wants isn't a failure of this program. */
function warnOfBank(error: unknown): boolean {
  if (!(error instanceof RequestError) || ![409, 429].includes(error.status)) return false;
  const isBusy = error.status === 429 || error.body?.errorType === 'refresh_in_progress';
  showNotice(isBusy ? error.message : 'This bank needs to be reconnected.', 'warning');
  return true;
}

export async function refreshBalance(provider: Provider, id: number): Promise<void> {
  if (provider === 'plaid') {
    showNotice('Balance refresh is not available for this bank yet.', 'info');
    return;
  }
  try {
    await request('POST', `${pathOf(provider, id)}/refresh-balance`);
    showNotice('Balance updated.', 'success');
  } catch (error) {
    if (!warnOfBank(error)) throw error;
  }
  await loadFeeds();
}

export async function disconnect(provider: Provider, id: number, label = 'this account'): Promise<void> {
  const isDone = await askAndSend({
    title: 'Disconnect',
    message: `Disconnect ${label}?\n\nWe stop receiving new transactions and revoke our access. Transactions already imported stay in your books — they are your records. You can reconnect any time.`,
    confirmText: 'Disconnect',
    danger: true,
    method: 'DELETE',
    path: pathOf(provider, id),
    done: `${label} disconnected.`,
  });
  if (isDone) await loadFeeds();
}

/** The server hears from a sync that a Canadian bank works again. */
export async function reconnect(provider: Provider, _id: number, connectionId?: string | null): Promise<void> {
  if (provider === 'stripe') return openStripeFCLink();
  if ((await linkThroughPlaid(connectionId ?? undefined)) === 'renewed') {
    const renewed = feeds?.rows.filter((row) => row.remoteConnectionId === connectionId) ?? [];
    for (const row of renewed) await sync(row.provider, row.id);
  }
  await loadFeeds();
}

export async function linkCanadianBank(): Promise<void> {
  if (await linkThroughPlaid()) await loadFeeds();
}

/** Why no US bank can be linked, where the company is American and knows it already. */
export function readUSObstacle(): string | null {
  return availability?.isUS && !availability.available ? availability.reasonUnavailable : null;
}

/** Lets the user link accounts of a US bank. */
export async function openStripeFCLink(): Promise<void> {
  const { available } = availability ?? (await readAvailability());
  if (!available) {
    showNotice('Stripe Financial Connections is not available for this company.', 'warning');
    return;
  }
  try {
    await linkThroughStripe();
  } catch (error) {
    showFailure(error, 'Bank linking failed: ');
  }
  await loadFeeds();
}

export const refreshStripeFCTransactions = (id: number): Promise<void> => sync('stripe', id);
export const refreshStripeFCBalance = (id: number): Promise<void> => refreshBalance('stripe', id);
export const disconnectStripeFCAccount = (id: number): Promise<void> => disconnect('stripe', id);
