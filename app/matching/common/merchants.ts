// Which merchant a bank line names, without what changes from one purchase to the next: store numbers, dates, codes. Lines
// of the same merchant share a key, and rules are written with its words.

/** Words that banks and card networks put around the merchant's own. */
const noise = new Set(
  `ACH AND AT AUTH AUTHORIZED BANK BILL BILLPAY CARD CCD CHECK CHECKCARD CO COM CREDIT DBT DEB DEBIT DEPOSIT DES DIRECT
   ELECTRONIC EXT FROM ID INC INDN INST INTL LLC LTD MASTERCARD MOBILE MKTP NO NUMBER OF ON ONLINE PAID PAYMENT PMT POS PPD
   PURCHASE PYMT RECURRING REF SALE SQ TEL THE TO TRACE TRANSACTION TRANSFER TST US USA VISA WEB WITH WITHDRAWAL WWW XFER`.split(
    /\s+/,
  ),
);

/** The merchant's words in capitals, as they stand in the description. */
export function merchantTokens(description: string): string[] {
  const words = plainText(description).match(/[\p{L}\d&'’.-]+/gu) ?? [];
  return words
    .map((word) => word.replace(/^[^\p{L}\d]|[^\p{L}\d]$/gu, ''))
    .filter((word) => word.length > 1 && !/\d/.test(word) && !noise.has(word));
}

/** Equal for lines of the same merchant; empty where no merchant is named. */
export const merchantKey = (line: { source_description: string }): string =>
  merchantTokens(line.source_description).slice(0, 2).join(' ');

/** The text by which a rule knows the merchant's next lines; it stands in the description like that. */
export function ruleText(description: string): string {
  const [first = '', second = ''] = merchantTokens(description);
  const pair = `${first} ${second}`;
  if (second && plainText(description).includes(pair)) return pair;
  return second.length > first.length ? second : first;
}

const plainText = (description: string) => description.replace(/<[^<>]*>/g, ' ').toUpperCase();
