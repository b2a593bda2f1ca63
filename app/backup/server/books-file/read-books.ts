// Reads what `write-books.ts` has written, a few rows at a time, however long the file is.
import { createReadStream } from 'node:fs';
import { getManyValues, isMany, none } from 'stream-chain/core';
import Assembler from 'stream-json/core/assembler.js';
import { jsonParser, type Token } from 'stream-json/core/parser.js';
import { Refusal } from '../../../frame/server/refusal.ts';
import { ownBeginning } from './write-books.ts';

export type Metadata = Record<string, unknown>;

/** Some rows of a table, which the database reads: it wants them as text in any case. */
export interface BookRows {
  table: string;
  /** A JSON list. `refuseDamaged` says what it means when the database can't read it. */
  rows: string;
  count: number;
}

/** In the order of the file. The rows of a table come in several parts. */
export type BooksPart = { metadata: Metadata } | BookRows;

/** Refuses a text that is no such file, or that breaks off, as soon as it notices. */
export async function* readBooks(text: AsyncIterable<string>): AsyncGenerator<BooksPart> {
  let read: Reader | undefined;
  for await (const piece of text) {
    read ??= piece.startsWith(ownBeginning) ? lineReader() : tokenReader();
    yield* read(piece);
  }
  yield* (read ?? tokenReader())(none);
}

/** Small pieces, so that nobody else has to wait long while one is read. */
export const openBooks = (path: string) => createReadStream(path, { encoding: 'utf8', highWaterMark: 1024 * 1024 });

/** The metadata alone, which stands at the beginning of every file that this program has written. */
export async function readMetadata(text: AsyncIterable<string>): Promise<Metadata> {
  for await (const part of readBooks(text)) if ('metadata' in part) return part.metadata;
  throw invalidFile();
}

export const invalidFile = () => new Refusal(400, 'Invalid backup file format');

/** For the statement that takes in rows. */
export function refuseDamaged(error: Error & { code?: string }): never {
  throw error.code === '22P02' && error.message.endsWith('type json') ? invalidFile() : error;
}

/** Takes the text piece by piece, and `none` at its end. */
type Reader = (piece: string | typeof none) => Generator<BooksPart>;

/** Files as they were written have each row on a line of its own, which reads several times as fast. */
function lineReader(): Reader {
  let rest = '';
  let table: string | null = null;
  let isWhole = false;
  return function* (piece) {
    const text = piece === none ? '\n' : (piece as string);
    // A row may hold a whole file, and then come in many pieces.
    if (!text.includes('\n')) {
      rest += text;
      return;
    }
    const lines = (rest + text).split('\n');
    rest = lines.pop()!;
    let rows: string[] = [];
    for (const line of lines) {
      const opened = table === null && /^"(\w+)":\[$/.exec(line);
      if (opened) {
        table = opened[1]!;
      } else if (table !== null && line.startsWith('{')) {
        rows.push(line);
      } else if (table !== null && /^\],?$/.test(line)) {
        if (rows.length > 0) yield listOf(table, rows);
        rows = [];
        table = null;
      } else if (line.startsWith('"metadata":')) {
        yield { metadata: parseMetadata(line.slice('"metadata":'.length)) };
      } else if (line === '}}' && table === null) {
        isWhole = true;
      } else if (!['', '{', '"tables":{'].includes(line)) {
        throw invalidFile();
      }
    }
    if (piece === none && !isWhole) throw invalidFile();
    if (table !== null && rows.length > 0) yield listOf(table, rows);
  };
}

const withoutComma = (text: string) => (text.endsWith(',') ? text.slice(0, -1) : text);

const listOf = (table: string, lines: readonly string[]): BookRows => {
  return { table, rows: `[${withoutComma(lines.join('\n'))}]`, count: lines.length };
};

function parseMetadata(line: string): Metadata {
  try {
    return JSON.parse(withoutComma(line));
  } catch {
    throw invalidFile();
  }
}

/** For files that went through other programs. */
function tokenReader(): Reader {
  const parse = jsonParser({ streamValues: false, maxDepth: mostLevels });
  const assembler = new Assembler<Metadata>();
  let isStart = true;
  return function* (piece) {
    // Editors may have put a byte order mark in front.
    const text = isStart && piece !== none ? (piece as string).replace(/^\uFEFF/, '') : piece;
    isStart = false;
    yield* takeParts(assembler, tokensOf(parse, text));
    if (piece !== none) return;
    const { done, current } = assembler;
    // The lists are empty by now, if they were lists of rows.
    const isWhole = done && current?.metadata && current.tables;
    if (!isWhole || Object.values(current.tables as object).some((list) => list?.length !== 0)) throw invalidFile();
  };
}

/** Deeper than anything that this program saves. */
const mostLevels = 60;

function tokensOf(parse: ReturnType<typeof jsonParser>, piece: string | typeof none): Token[] {
  try {
    const tokens = parse(piece as string);
    return isMany(tokens) ? (getManyValues(tokens) as Token[]) : [];
  } catch {
    throw invalidFile();
  }
}

/**
 * Takes out what is complete, so that the object that is being assembled never grows. The assembler's stack holds what is
 * open around it, each with the member that is being read: [file, 'tables', tables, 'accounts'] around the list of rows.
 */
function* takeParts(assembler: Assembler<Metadata>, tokens: readonly Token[]): Generator<BooksPart> {
  let rows: unknown[] = [];
  const taken = (table: string): BookRows => ({ table, rows: JSON.stringify(rows), count: rows.length });
  for (const token of tokens) {
    const [, member, , table] = assembler.stack;
    const depth = assembler.stack.length / 2;
    assembler.consume(token);
    if (token.name === 'endObject') {
      const { current } = assembler;
      if (depth === 3 && member === 'tables' && Array.isArray(current)) rows.push(current.pop());
      else if (depth === 1 && member === 'metadata') yield { metadata: current!.metadata as Metadata };
    } else if (token.name === 'endArray' && depth === 2 && rows.length > 0) {
      yield taken(table as string);
      rows = [];
    }
  }
  const { stack, current } = assembler;
  if (rows.length > 0) yield taken(stack[3] as string);
  const isElsewhere = stack.length > 1 && stack[1] !== 'tables' && stack[1] !== 'metadata';
  if (isElsewhere || (stack.length === 4 && Array.isArray(current) && current.length > 0)) throw invalidFile();
}
