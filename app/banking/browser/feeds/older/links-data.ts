// What the page knows of the older links: the banks, and which of their accounts record into which of the company's.
import { isAborted, request } from '../../../../frame/browser/request.ts';
import { onCompanyChanged } from '../../../../frame/browser/state.ts';
import type { AvailableAccount, BankConnection, BankMapping, UnmappedAccount } from '../../../common/bank-links.ts';

/** Null until it is there; an error when it could not be read. */
type Loaded<Value> = Value | Error | null;

interface LinksData {
  banks: Loaded<BankConnection[]>;
  /** All accounts at these banks that the company may use. */
  available: AvailableAccount[];
  mappings: Loaded<BankMapping[]>;
  unmapped: Loaded<UnmappedAccount[]>;
}

const nothingYet = (): LinksData => ({ banks: null, available: [], mappings: null, unmapped: null });

let data = nothingYet();
const listeners = new Set<() => void>();
onCompanyChanged(() => {
  data = nothingYet();
  tell();
});

export const linksData = (): Readonly<LinksData> => data;

/** An empty list also stands for one that isn't there. */
export const listOf = <Row>(loaded: Loaded<Row[]>): Row[] => (Array.isArray(loaded) ? loaded : []);

export const freeBankAccounts = (): AvailableAccount[] => data.available.filter((account) => !account.isMapped);

export function onLinksData(listener: () => void): void {
  listeners.add(listener);
}

/** Reads all of it anew. */
export async function loadBankSyncData(): Promise<void> {
  await Promise.all([loadConnectedBanks(), loadMappedAccounts(), loadUnmappedAccounts()]);
}

export async function loadMappedAccounts(): Promise<void> {
  const mappings = await read<BankMapping[]>('/api/bank-sync/mappings');
  keep({ mappings });
}

export async function loadUnmappedAccounts(): Promise<void> {
  const unmapped = await read<UnmappedAccount[]>('/api/bank-sync/unmapped-local-accounts');
  keep({ unmapped });
}

/** Reads the banks and their accounts, then asks about each whether it still works. */
export async function loadConnectedBanks(): Promise<void> {
  const answer = await read<{ connections: BankConnection[]; accounts: AvailableAccount[] }>(
    '/api/bank-sync/available-accounts',
  );
  if (answer instanceof Error) return keep({ banks: answer, available: [] });
  keep({ banks: answer.connections, available: answer.accounts });
  await checkConnectionsHealth();
}

/** Marks the banks that no longer answer. One that can't be asked stays as it was. */
export async function checkConnectionsHealth(): Promise<void> {
  const banks = listOf(data.banks);
  const checked = await Promise.all(banks.map(checkHealth));
  if (data.banks === banks) keep({ banks: checked });
}

async function checkHealth(bank: BankConnection): Promise<BankConnection> {
  if (bank.status !== 'active') return bank;
  const health = await read<{ healthy?: boolean; message?: string }>(`/api/bank-sync/connections/${bank.id}/health`);
  if (health instanceof Error || health.healthy !== false) return bank;
  return { ...bank, status: 'disconnected', disconnect_reason: health.message };
}

async function read<Answer>(path: string): Promise<Answer | Error> {
  try {
    return await request<Answer>('GET', path);
  } catch (error) {
    if (isAborted(error)) throw error;
    return error as Error;
  }
}

function keep(loaded: Partial<LinksData>): void {
  data = { ...data, ...loaded };
  tell();
}

function tell(): void {
  for (const listener of listeners) listener();
}
