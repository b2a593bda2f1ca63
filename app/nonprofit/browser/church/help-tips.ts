/*
 * Adds the explanations for the church screens to the help texts that all screens share. It
 * exports nothing: importing it once is enough, as church.ts does, and the texts are then found by
 * their keys, for instance when the form for a new fund asks for the tip ch-funds.
 */
import { HELP_TIPS } from '../../../frame/browser/inputs/help-tips.ts';

// The shared object itself is extended, so whoever holds it sees the new entries. A key that is
// already there would be replaced; all those added here begin with ch-.
Object.assign(HELP_TIPS, {
  'ch-offering-batch': {
    title: 'Offering counts',
    body: 'Everything that was given in one service. It becomes one deposit at the bank and a gift on the record of each giver once you post it.',
  },
  'ch-two-counters': {
    title: 'Two counters',
    body: 'Two people who are not related count every offering together and sign the count sheet. That protects the money, and the counters.',
  },
  'ch-loose-cash': {
    title: 'Loose plate cash',
    body: 'Cash without an envelope. It belongs to no giver, so it appears in the deposit and in the fund, and on nobody’s statement.',
  },
  'ch-envelope': {
    title: 'Envelope number',
    body: 'The number that is printed on the household’s offering envelopes. Counters find the giver by it. No two active households share one.',
  },
  'ch-funds': {
    title: 'Funds',
    body: 'What gifts are for. What a donor gave to a restricted fund may be spent on its purpose only.',
  },
  'ch-pledges': {
    title: 'Pledges',
    body: 'What a household has promised to give. How far they are follows from their gifts to that fund.',
  },
  'ch-statements': {
    title: 'Giving statements',
    body: 'Donors need a written acknowledgement of each gift of $250 or more before they file their tax return.',
  },
  'ch-housing': {
    title: 'Housing allowance',
    body: 'What the board has designated as housing can be free of income tax for a minister, up to what was spent and what the home would cost to rent.',
  },
});
