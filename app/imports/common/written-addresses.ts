// Addresses in lists from elsewhere: often a whole block in one cell, or on lines whose meaning differs from file to file.

export interface PartyAddress {
  address: string;
  city: string;
  state: string;
  zip_code: string;
}

export interface CombinedAddress {
  address: string;
  city: string;
  state: string;
  zip: string;
}

/** Street, city, state and ZIP of an American address in one text; null when it doesn't end like one. */
export function parseCombinedAddress(block: string | null | undefined, partyName = ''): CombinedAddress | null {
  const text = (block ?? '')
    .replace(/[\r\n]+/g, ', ')
    .replaceAll('"', '')
    .replace(/\s+/g, ' ')
    .trim();
  const tail = /[, ]([A-Za-z]{2})\.?[, ]+(\d{5}(?:-\d{4})?)$/.exec(text);
  if (!tail) return null;
  const before = text.slice(0, tail.index);
  // The city reaches back to the last character that no city has, and begins with a letter.
  const named = before.replace(/[, ]+$/, '');
  let start = named.length;
  while (start > 0 && /[A-Za-z .'-]/.test(named[start - 1]!)) start--;
  while (start < named.length && !/[A-Za-z]/.test(named[start]!)) start++;
  if (start === named.length) return null;
  const pieces = named
    .slice(0, start)
    .split(',')
    .map((piece) => piece.trim())
    .filter((piece) => piece !== '');
  if (partyName && pieces[0] && repeatsName(pieces[0], partyName)) pieces.shift();
  return {
    address: pieces.join(', '),
    city: named.slice(start).trim(),
    state: tail[1]!.toUpperCase(),
    zip: tail[2]!,
  };
}

export interface IIFAddressLines {
  name: string;
  billing: readonly string[];
  shipping: readonly string[];
  /** Two lines of street, then city, state and ZIP; some exports write plain lines here as well. */
  older: readonly string[];
}

export function resolveIIFAddress({ name, billing, shipping, older }: IIFAddressLines): PartyAddress {
  const blocks = [billing, older, shipping].map((lines) => {
    const written = lines.map((line) => line.trim()).filter((line) => line !== '');
    return written[0] !== undefined && repeatsName(written[0], name) ? written.slice(1) : written;
  });
  for (const lines of blocks) {
    const found = parseCombinedAddress(lines.join('\n'));
    if (found) return { address: found.address, city: found.city, state: found.state, zip_code: found.zip };
  }
  const [, , city = '', state = '', zip = ''] = older.map((line) => line.trim());
  if (city && /^\S{2,3}$/.test(state)) {
    const street = older.slice(0, 2).map((line) => line.trim());
    return { address: street.filter((line) => line !== '').join(', '), city, state, zip_code: zip };
  }
  const lines = blocks.find((block) => block.length > 0) ?? [];
  return { address: lines.join(', '), city: '', state: '', zip_code: '' };
}

/** 'Rivera, Ana' repeats 'Ana Rivera'. */
function repeatsName(piece: string, name: string): boolean {
  const [words, known] = [wordsOf(piece), wordsOf(name)];
  return words.size > 0 && words.size === known.size && [...words].every((word) => known.has(word));
}

function wordsOf(text: string): Set<string> {
  return new Set(text.toLowerCase().match(/[a-z0-9]+/g));
}
