// Names the chunks of the pages' scripts by their own content, so that browsers load again what an update changed, and no
// more.
//
// The bundler's names change with everything that a chunk leads to, and screens lead to each other: one changed word would
// rename most of them. Here chunks ask for each other by names that last, and each page says which files those are today.
import { createHash } from 'node:crypto';
import { basename } from 'node:path';
import type { Metafile } from 'esbuild';

/** The files of a build: path below its folder, and content. */
export type Files = Map<string, Uint8Array>;

export interface NamedFiles {
  files: Files;
  /** Where everything lies that this script may ask for, sooner or later: an import map. */
  addressesFor(script: string): Record<string, string>;
  /** The files of the chunks without which this script doesn't begin. */
  startOf(script: string): string[];
  /** Those of a screen that loads later, by its source. */
  startOfScreen(source: string): string[];
}

export const chunkFolder = 'chunks/';
/** The bundler's mark in a name. Ours are as long, so that source maps still fit. */
const marks = /(?<=-)[A-Z0-9]{8}(?=\.js\b)/g;

export function nameChunks(built: Files, { outputs }: Metafile): NamedFiles {
  const isChunk = (path: string) => path.startsWith(chunkFolder) && path.endsWith('.js');
  const chunks = Object.keys(outputs).filter(isChunk);
  // A module is in one chunk only, so its first one tells it from all others.
  const lastingMarks = new Map(
    chunks.map((path) => [path.match(marks)![0], markOf(Object.keys(outputs[path]!.inputs).sort()[0] ?? path)]),
  );
  const lasting = (text: string) => text.replace(marks, (mark) => lastingMarks.get(mark) ?? mark);

  const files: Files = new Map();
  const names = new Map<string, string>();
  for (const [path, content] of built) {
    if (!path.endsWith('.js')) continue;
    const text = lasting(Buffer.from(content).toString());
    const name = isChunk(path) ? path.replace(marks, markOf(text)) : path;
    names.set(path, name);
    files.set(name, Buffer.from(text.replace(`=${basename(lasting(path))}.map`, `=${basename(name)}.map`)));
  }
  for (const [path, content] of built) {
    const script = names.get(path.replace(/\.map$/, ''));
    if (!path.endsWith('.js')) files.set(script ? `${script}.map` : path, content);
  }

  const chunksOf = (script: string, isWanted: (kind: string) => boolean) => {
    const needed = new Set([script]);
    // The set grows while it is read.
    for (const path of needed)
      for (const { path: next, kind } of outputs[path]?.imports ?? []) if (isWanted(kind)) needed.add(next);
    return chunks.filter((path) => needed.has(path));
  };
  const startOf = (script: string) =>
    chunksOf(script, (kind) => kind === 'import-statement').map((path) => `/${names.get(path)}`);
  return {
    files,
    startOf,
    startOfScreen: (source) =>
      chunks.filter((path) => outputs[path]!.entryPoint?.endsWith(`:${source}`)).flatMap(startOf),
    addressesFor: (script) =>
      Object.fromEntries(chunksOf(script, () => true).map((path) => [`/${lasting(path)}`, `/${names.get(path)}`])),
  };
}

/** Eight letters and digits, in which no two chunks will ever agree. */
function markOf(text: string): string {
  const digest = createHash('sha256').update(text).digest('hex');
  return BigInt(`0x${digest}`).toString(36).slice(-8).toUpperCase();
}
