// Names and other single lines that people outside have typed. Members read them among texts of their own.
import { readText } from '../../frame/common/body-columns.ts';

/** They make "gpj.exe" look like "exe.jpg". */
const turnsLettersAround = /[\u202a-\u202e\u2066-\u2069]/g;

/** Null where nobody would see anything. */
export function readTypedLine(value: unknown): string | null {
  const line = readText(value)?.replace(turnsLettersAround, '').replace(/\s+/g, ' ').trim();
  return line && /[\p{L}\p{N}\p{P}\p{S}]/u.test(line) ? line : null;
}
