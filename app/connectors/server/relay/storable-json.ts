// Texts of buyers reach us as they were typed or cut off. The database takes neither zero bytes nor halves of a character such as an
// emoji, and one of them would hold up every event behind it for ever.

/** The same JSON, without what can't be stored. */
export const storableJson = (json: string): string =>
  json.replace(/\\(?:\\|u0000|ud[89ab]..\\ud[c-f]..|ud[89a-f]..)/gi, (escaped) => {
    if (escaped === '\\u0000') return '';
    return escaped.length === loneEscape.length ? loneEscape : escaped;
  });

const loneEscape = '\\ufffd';
