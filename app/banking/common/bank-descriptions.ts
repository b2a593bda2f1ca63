// Reading what banks write on a line: card networks, processors, store and card numbers surround the one or two words that
// name the other party. Texts come from strangers and may be long, so every expression here takes linear time.

/** How much two texts have in common, from 0 to 1. The first one's words are looked for in the second one. */
export function calculateStringSimilarity(first: string | null | undefined, second: string | null | undefined): number {
  if (!first || !second) return 0;
  const [one, other] = [normalize(first), normalize(second)];
  if (one === '' || other === '') return 0;
  if (one.includes(other) || other.includes(one)) return 1;
  const [words, others] = [wordsOf(one, 2), wordsOf(other, 2)];
  if (words.length === 0 || others.length === 0) return 0;
  const known = new Set(others);
  const score = words.reduce((sum, word) => sum + (known.has(word) ? 1 : isPartOfAny(word, others) ? 0.7 : 0), 0);
  return Math.min(score / Math.max(words.length, others.length), 1);
}

/** A short readable label. What cleaning leaves nothing of stays as it is. */
export function cleanBankDescription(description: string): string;
export function cleanBankDescription(description: string | null | undefined): string | null | undefined;
export function cleanBankDescription(description: string | null | undefined): string | null | undefined {
  if (!description) return description;
  const text = prefixes.reduce((rest, [prefix, name]) => rest.replace(prefix, name), description);
  return withoutEndings(text).replace(/\s+/g, ' ').trim() || description;
}

const prefixes: [RegExp, string][] = [
  [/^POS DEBIT[\s-]*\d*\s*/i, ''],
  [/^POS PURCHASE[\s-]*\d*\s*/i, ''],
  [/^CHECKCARD\s*\d*\s*/i, ''],
  [/^DEBIT CARD PURCHASE[\s-]*/i, ''],
  [/^ACH DEBIT\s*\d*\s*/i, 'ACH: '],
  [/^ACH CREDIT\s*\d*\s*/i, 'ACH Deposit: '],
  [/^ONLINE TRANSFER[\s-]*/i, 'Transfer: '],
  [/^WIRE TRANSFER[\s-]*/i, 'Wire: '],
  [/^MOBILE DEPOSIT[\s-]*/i, 'Mobile Deposit: '],
  [/^CHECK\s*#?\s*(\d+)/i, 'Check #$1'],
  [/^AMZN MKTP US\*?\s*/i, 'Amazon: '],
  [/^AMAZON\.COM\*?\s*/i, 'Amazon: '],
  [/^SQ \*\s*/i, 'Square: '],
  [/^PAYPAL \*\s*/i, 'PayPal: '],
  [/^VENMO[\s-]*/i, 'Venmo: '],
  [/^ZELLE[\s-]*/i, 'Zelle: '],
  [/^GOOGLE \*\s*/i, 'Google: '],
  [/^APPLE\.COM\/BILL\s*/i, 'Apple: '],
  [/^TST\*\s*/i, 'Toast: '],
  [/^DD[\s-]*DOORDASH\s*/i, 'DoorDash: '],
  [/^UBER\s*\*?\s*/i, 'Uber: '],
  [/^LYFT\s*\*?\s*/i, 'Lyft: '],
];

/** Takes off a long number, then a code behind asterisks, then a number behind '#'. */
function withoutEndings(text: string): string {
  const short = text.replace(/(?<!\s)\s+\d{4,}$/, '');
  const code = /(?<![a-z\d])[a-z\d]{4,}$/i.exec(short);
  const head = code && short.slice(0, code.index).trimEnd();
  const rest = head?.endsWith('*') ? head.replace(/(?<!\*)\*+$/, '').trimEnd() : short;
  return rest.replace(/(?<!\s)\s+#\d+$/, '');
}

/** How well a vendor's name is found in a bank's description, from 0 to 1. */
export function fuzzyVendorMatch(
  description: string | null | undefined,
  vendorName: string | null | undefined,
): number {
  return description && vendorName ? findName(readDescription(description), readVendorName(vendorName)) : 0;
}

/** What `fuzzyVendorMatch` answers where only the initials of a name are found: often that is chance. */
export const initialsScore = 0.7;

/** The same for names and descriptions that are compared with many others, and so are taken apart only once. */
export function findName(
  { text, textWords, compact }: ReturnType<typeof readDescription>,
  { name, words, initials, knownAs }: VendorName,
): number {
  if (name === '') return 0;
  if (text.includes(name)) return 1;
  if (words.length === 0) return 0;
  const share = words.filter((word) => isPartOfAny(word, textWords)).length / words.length;
  if (share >= 0.7) return share * 0.9;
  if (initials.length >= 2 && text.includes(initials)) return initialsScore;
  return knownAs.some((known) => text.includes(known) || compact.includes(known)) ? 0.85 : 0;
}

export function readDescription(description: string) {
  const text = normalize(description);
  return { text, textWords: wordsOf(text, 1), compact: text.replace(/\s/g, '') };
}

export interface VendorName {
  name: string;
  words: string[];
  initials: string;
  /** What banks may call this vendor without a word of its name. */
  knownAs: string[];
}

export function readVendorName(vendorName: string): VendorName {
  const name = normalize(vendorName);
  const words = wordsOf(name, 3);
  const knownAs = aliases.flatMap((alias) => (alias.isNameOf(name) ? alias.inTexts : []));
  return { name, words, initials: words.map((word) => word[0]).join(''), knownAs };
}

const aliases = [
  ['walmart', 'wal-mart', 'wm supercenter', 'wm superc'],
  ['costco', 'costco whse', 'costco wholesale'],
  ['target', 'target t-'],
  ['starbucks', 'starbucks store', 'sbux'],
  ['mcdonalds', 'mcdonald', 'mcd'],
  ['home depot', 'the home depot', 'home dep'],
  ['lowes', "lowe's", 'lowes home'],
  ['walgreens', 'walgreen', 'wag'],
  ['cvs', 'cvs/pharmacy', 'cvs pharmacy'],
  ['at&t', 'att', 'at and t'],
  ['verizon', 'vzw', 'verizon wireless'],
  ['comcast', 'xfinity', 'comcast cable'],
  ['microsoft', 'msft', 'microsoft*'],
  ['adobe', 'adobe systems', 'adobe inc'],
  ['intuit', 'intuit inc', 'quickbooks'],
  ['fedex', 'federal express', 'fed ex'],
  ['ups', 'united parcel', 'ups store'],
  ['usps', 'united states postal', 'us postal'],
].map((names) => {
  const inNames = names.map((name) => name.replace(/\s/g, ''));
  return {
    isNameOf: (vendorName: string) => inNames.some((name) => vendorName.replace(/\s/g, '').includes(name)),
    inTexts: names.map((name) => name.replace(/[\s-]/g, '')),
  };
});

const normalize = (text: string) => text.toLowerCase().replace(/[^a-z\d\s]/g, '');

const wordsOf = (text: string, least: number) => text.split(/\s+/).filter((word) => word.length >= least);

const isPartOfAny = (word: string, others: readonly string[]) =>
  others.some((other) => other.includes(word) || word.includes(other));

/** The number of a check, as banks put it into the reference or the description; null for other lines. */
export function checkNumberOf(line: { reference?: string | null; description: string }): string | null {
  const number =
    /^\s*0*(\d{1,10})\s*$/.exec(line.reference ?? '') ?? /^\s*CHECK\s*#?\s*0*(\d{1,10})\b/i.exec(line.description);
  return number?.[1] ?? null;
}
