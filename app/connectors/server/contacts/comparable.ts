// Names and addresses in the form in which they are compared.

/** Words of legal form, which one program writes and another leaves out. */
const LEGAL_SUFFIXES: readonly string[] = [
  ...['ltd', 'limited', 'inc', 'incorporated', 'llc', 'l l c', 'llp', 'l l p', 'lp', 'l p', 'plc', 'pllc', 'pc', 'p c'],
  ...[
    'corp',
    'corporation',
    'co',
    'company',
    'gmbh',
    'mbh',
    'ag',
    'kg',
    'ug',
    'ohg',
    'gbr',
    'se',
    'sa',
    's a',
    'sas',
    'sarl',
  ],
  ...['srl', 's r l', 'spa', 's p a', 'bv', 'b v', 'nv', 'n v', 'pty', 'ab', 'oy', 'aps', 'sl', 's l'],
];

const endings = LEGAL_SUFFIXES.map((suffix) => ` ${suffix}`);

/**
 * The name in small letters, without punctuation and words of legal form; null for none. Accents are left out in Latin letters,
 * where people do the same. In other scripts marks are vowels, and without them names of different people would be one.
 */
export function normalizeName(value: unknown): string | null {
  const text = typeof value === 'string' || typeof value === 'number' ? String(value).toLowerCase() : '';
  const plain = isAscii.test(text)
    ? text
    : text
        .normalize('NFKD')
        .replace(/(\p{Script=Latin})\p{M}+/gu, '$1')
        .normalize('NFC');
  let name = plain
    .replace(/[^\p{L}\p{M}\p{N}\s-]/gu, ' ')
    .replace(/\s+/g, ' ')
    .trim();
  for (let ending = endingOf(name); ending; ending = endingOf(name)) name = name.slice(0, -ending.length).trim();
  return name || null;
}

const isAscii = /^[\x20-\x7e]*$/;

const endingOf = (name: string) => endings.find((ending) => name.endsWith(ending) && name.length > ending.length);

export function normalizeEmail(value: unknown): string | null {
  const text = typeof value === 'string' ? value.trim().toLowerCase() : '';
  return /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text) ? text : null;
}

/** Postcodes are written with and without blanks, those of the United States with and without the route of the postman. */
export function normalizePostcode(value: unknown): string | null {
  const text = typeof value === 'string' ? value.toUpperCase().replace(/[^\p{L}\p{N}]/gu, '') : '';
  return (/^\d{9}$/.test(text) ? text.slice(0, 5) : text) || null;
}
