// The windows of the providers, in which the user signs in at a bank. This page and the server see no password.
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { openBooks } from '../../../frame/browser/state.ts';
import { countOf } from '../../../frame/common/words.ts';
import { loadProviderScript } from '../../../receivables/browser/gateways/provider-script.ts';

interface StripeSession {
  clientSecret: string;
  sessionId: string;
  publishableKey: string;
  scriptUrl: string;
}

interface PlaidToken {
  linkToken?: string;
  updateMode?: boolean;
  scriptUrl: string;
}

interface PlaidLink {
  institution?: string;
  accounts?: unknown[];
}

interface ProviderPage {
  Stripe(key: string): {
    collectFinancialConnectionsAccounts(options: { clientSecret: string }): Promise<{
      error?: { type?: string; message?: string };
    }>;
  };
  Plaid: {
    create(options: {
      token: string;
      onSuccess(publicToken: string, details?: { institution?: { country_code?: string } | null }): void;
      onExit(error: { display_message?: string | null } | null): void;
    }): { open(): void };
  };
}

const providers = window as unknown as ProviderPage;

/** Links accounts of a US bank, new ones and those that the bank had ended. */
export async function linkThroughStripe(): Promise<void> {
  showNotice('Starting bank link session...', 'info');
  const session = await request<StripeSession>('POST', '/api/stripe-fc/create-session');
  await loadWindow(session.scriptUrl);
  const { clientSecret, publishableKey } = session;
  const { error } = await providers.Stripe(publishableKey).collectFinancialConnectionsAccounts({ clientSecret });
  if (error && (error.type === 'validation_error' || /cancel/i.test(error.message ?? ''))) {
    showNotice('Bank linking cancelled.', 'info');
    return;
  }
  if (error) throw new Error(error.message || 'The bank could not be linked.');
  const path = `/api/stripe-fc/sessions/${encodeURIComponent(session.sessionId)}/complete`;
  const { savedAccounts } = await request<{ savedAccounts: number }>('POST', path);
  if (savedAccounts > 0) showNotice(`Linked ${savedAccounts} bank account(s) via Stripe!`, 'success');
  else showNotice('No new bank accounts were linked.', 'info');
}

/**
 * Links accounts of a Canadian bank or, with the id of a connection, lets the user sign in there again. Null when the user
 * has left the window.
 */
export async function linkThroughPlaid(connectionId?: string): Promise<'linked' | 'renewed' | null> {
  const wanted = connectionId ? { connectionId } : { countryCodes: ['CA'] };
  const { linkToken, updateMode, scriptUrl } = await request<PlaidToken>('POST', '/api/plaid/link-token', wanted);
  if (!linkToken) throw new Error('Could not start the bank connection.');
  await loadWindow(scriptUrl);
  const books = openBooks();
  const success = await openPlaidWindow(linkToken);
  // The accounts would be linked to whatever books are open by now.
  if (!success || books !== openBooks()) return null;
  if (updateMode) {
    showNotice('Bank reconnected.', 'success');
    return 'renewed';
  }
  const { institution, accounts = [] } = await request<PlaidLink>('POST', '/api/plaid/exchange', success);
  const count = countOf(accounts.length, 'account');
  const next = 'Choose which ledger account each one belongs to.';
  showNotice(`Connected ${institution || 'your bank'} — ${count}. ${next}`, 'success');
  return 'linked';
}

function openPlaidWindow(token: string): Promise<{ publicToken: string; countryCode: string } | null> {
  return new Promise((resolve) => {
    const plaidWindow = providers.Plaid.create({
      token,
      onSuccess: (publicToken, details) =>
        resolve({ publicToken, countryCode: details?.institution?.country_code || 'CA' }),
      onExit(error) {
        if (error) showNotice(error.display_message || 'Bank connection was not completed.', 'warning');
        resolve(null);
      },
    });
    plaidWindow.open();
  });
}

async function loadWindow(address: string): Promise<void> {
  await loadProviderScript(address).catch(() => {
    throw new Error('Could not load the bank connection window. Check your internet connection.');
  });
}
