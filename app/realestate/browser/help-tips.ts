/*
 * Adds the texts of the real estate forms to the shared HELP_TIPS as soon as it is imported. It
 * exports nothing, so the forms import it for that effect alone. They name a tip by its key, and
 * call activateHelpTips after their imports have run, when the texts are in place.
 */
import { HELP_TIPS, type HelpTip } from '../../frame/browser/inputs/help-tips.ts';

/**
 * A key has to match the tip option of a field, or a data-help-tip attribute in a form's markup.
 */
const tips: Record<string, HelpTip> = {
  're-deal-side': {
    title: 'Side',
    body: 'Whom you act for: the seller (listing), the buyer, or both of them (dual).',
  },
  're-agent-split': {
    title: 'Agent split',
    body: "The agent's percentage of the commission, after the referral fee. Left blank, it is the usual percentage of the agent.",
  },
  're-commission-rate': {
    title: 'Commission rate',
    body: 'The percentage of the sale price that your brokerage earns. Is a fixed commission agreed, type that as the gross commission instead.',
  },
  're-earnest-money': {
    title: 'Earnest money',
    body: "What the contract asks of the buyer. It is a note here; the money itself goes through Escrow & Deposits, and stays the buyer's.",
  },
  're-closing-je': {
    title: 'What closing posts',
    body: 'The gross commission becomes income that is still to be received. What agent and referrer get becomes an expense that you owe them.',
  },
  're-property-dimension': {
    title: 'Property in reports',
    body: 'Each property is a value of the dimension "Property". Rent and kept deposits carry it, so that reports show what each building brings.',
  },
  're-security-deposit': {
    title: 'Security deposit',
    body: "The tenant's money, kept in a trust account until they move out. It isn't your income.",
  },
  're-deposit-deductions': {
    title: 'Deductions',
    body: 'What you keep of the deposit for cleaning and damage becomes income. Everything else goes back to the tenant.',
  },
  're-escrow-account': {
    title: 'Escrow account',
    body: 'A bank account that holds only money of clients and tenants. Each of them has a ledger there, and nobody can take more than their own.',
  },
};

// Changes the shared object itself, so everyone who holds it sees the tips. An equal key would be
// overwritten, which the prefix "re-" helps to avoid.
Object.assign(HELP_TIPS, tips);
