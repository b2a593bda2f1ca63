// Direct access to the books, which a package's e-mail can offer to the accountant. The area that lets accountants in says how.
import type { Actor } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';

export interface AccessOffer {
  code: string;
  /** Of an invitation that waits already: nobody holds two codes for one company. */
  reusedInvitationId: number | null;
  /** What the accountant enters beside the code; null while nobody can reach this computer. */
  place: string | null;
  /** No private network is needed. */
  relayReady: boolean;
}

export interface AccountantAccess {
  isRelayOn(): Promise<boolean>;
  /** Switches the relay on and finds or draws a code. The invitation isn't written yet. */
  prepare(companyId: number, email: string): Promise<AccessOffer>;
  /** Writes the invitation with that code, unless one waits already. Answers the code that holds. */
  invite(client: Transaction, actor: Actor, companyId: number, email: string, code: string): Promise<string>;
  /** For an e-mail that didn't leave. */
  takeBack(companyId: number, code: string): Promise<void>;
}

export let accountantAccess: AccountantAccess | null = null;

/** For the `connect` of the area that lets accountants in. */
export function offerAccessThrough(access: AccountantAccess): void {
  accountantAccess = access;
}
