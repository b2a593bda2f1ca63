// How a client's answer travels over the relay: JSON as it is, and whatever is large or no JSON packed.
import { promisify } from 'node:util';
import { gunzip, gzip } from 'node:zlib';
import { fieldsOf } from '../../../../frame/common/field-rules.ts';
import { Refusal } from '../../../../frame/server/refusal.ts';

export interface ReplayResult {
  status: number;
  /** The answer's JSON, or `{ packed }`. */
  data: unknown;
}

export interface CarriedAnswer {
  status: number;
  type: string;
  /** The file's name, where the answer is one. */
  disposition: string | null;
  content: Buffer;
}

/** The relay cuts the connection at a larger message, for everybody who uses it. */
export const largestMessage = 1_000_000;
const packedFrom = 64 * 1024;
const largestAnswer = 200 * 1024 * 1024;

export const jsonType = 'application/json; charset=utf-8';

export async function packAnswer(answer: CarriedAnswer): Promise<ReplayResult> {
  const { status, type, disposition, content } = answer;
  if (content.length <= packedFrom && (content.length === 0 || type.includes('json')))
    return { status, data: readJson(content) };
  const packed = { type, disposition, gzip: (await promisify(gzip)(content)).toString('base64') };
  // The rest is for what the message has beside the file.
  if (packed.gzip.length > largestMessage - 10_000)
    return {
      status: 413,
      data: { error: 'This is too much to be sent through the relay at once. Ask for less of it.' },
    };
  return { status, data: { packed } };
}

export async function unpackAnswer({ status, data }: ReplayResult): Promise<CarriedAnswer> {
  const { type, disposition, gzip: packed } = fieldsOf(fieldsOf(data).packed);
  if (typeof packed !== 'string')
    return { status, type: jsonType, disposition: null, content: Buffer.from(JSON.stringify(data ?? {})) };
  try {
    const content = await promisify(gunzip)(Buffer.from(packed, 'base64'), { maxOutputLength: largestAnswer });
    const headers = new Headers({ type: String(type), disposition: String(disposition ?? '') });
    return { status, type: headers.get('type')!, disposition: headers.get('disposition') || null, content };
  } catch {
    throw new Refusal(502, "The client's server gave an answer that can't be read.", { unanswered: true });
  }
}

/** The computer that answers may be anybody's: what never ends must not fill the memory of this one. */
export async function readContent(answer: Response): Promise<Buffer> {
  const parts: Uint8Array[] = [];
  let size = 0;
  for await (const part of answer.body ?? []) {
    size += part.length;
    if (size > largestAnswer) throw new Error('The answer is too large.');
    parts.push(part);
  }
  return Buffer.concat(parts);
}

export function readJson(content: Buffer): unknown {
  try {
    return JSON.parse(content.toString()) ?? {};
  } catch {
    return {};
  }
}
