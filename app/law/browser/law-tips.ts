/*
 * Holds the help texts of the law firm screens as plain data, a title and a body under each key.
 * `kit.ts` copies them into the shared HELP_TIPS when it is loaded, and a dialog then asks for one
 * by its key, as the form for tagging a bill does with 'hard-vs-soft-cost'. The import is for the
 * type alone and loads nothing when the program runs.
 */
import type { HelpTip } from '../../frame/browser/inputs/help-tips.ts';

/**
 * Keys are plain strings, so the compiler doesn't notice when one here and its use in a dialog
 * drift apart: rename both together. Several texts describe how the program behaves, such as the
 * markup that only soft costs may carry, which `cost-forms.ts` keeps to when it sends a cost.
 * Whoever changes such a rule has to change its text too.
 */
export const lawTips: Record<string, HelpTip> = {
  'timekeeper-rate': {
    title: 'Hourly rate',
    body: "Without a rate of its own the entry takes the matter's, and else your billing rate of that day.",
  },
  'hard-vs-soft-cost': {
    title: 'Hard and soft costs',
    body: 'Hard costs were paid to others for this case, such as court fees, and are passed on as they are. Soft costs are the firm’s own, such as copies, and may carry a markup.',
  },
  'conflict-check': {
    title: 'Conflict check',
    body: 'Looks for the name among your clients, the people and firms close to them, and the other sides of all matters.',
  },
  'matter-number': {
    title: 'Matter number',
    body: 'Left blank, the matter gets the next number of the year in which it is opened. It stays for good.',
  },
  'billing-method': {
    title: 'Billing method',
    body: 'Contingency and hybrid matters can be settled: the firm then gets its percentage of what is left after costs.',
  },
  'sol-date': {
    title: 'Statute of limitations',
    body: 'After this day the claim can no longer be brought to court. The list warns from 90 days before.',
  },
  'trust-holding-level': {
    title: 'Client level or matter',
    body: 'Money held for a matter is kept for it. What is held at client level can pay for any matter of the client.',
  },
  'trust-drawdown': {
    title: 'Paying from trust',
    body: 'The money moves from trust to your own account and pays the invoice at once. It is taken from the invoice’s matter first.',
  },
  'client-notice': {
    title: 'Client notice',
    body: 'Several states want clients to be told when the firm takes money out of trust. The notice stays in the client’s ledger.',
  },
  'trust-disbursement': {
    title: 'Disbursement',
    body: 'Pays somebody else for the client, such as a court or an expert. It can never take more than this client has.',
  },
  'trust-subledger': {
    title: 'Client’s ledger',
    body: 'Every movement of this client’s money. A wrong one is voided with a reason and stays on record.',
  },
  'iolta-trust': {
    title: 'Trust account',
    body: 'An account at the bank that holds clients’ money only. From now on it is moved here alone, so that every client’s balance is right.',
  },
  'bar-state': { title: 'State bar', body: 'Whose rules hold for the account. Notices to clients name the state.' },
  'three-way-rec': {
    title: 'Three-way reconciliation',
    body: 'The bank’s balance, less what is on its way, is what the books say, and that is what all clients hold together.',
  },
};
