// Files that come with a form. They lie in a private temporary folder until the answer has been sent.
import { createWriteStream } from 'node:fs';
import { rm } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import type {} from '@fastify/multipart';
import type { FastifyRequest } from 'fastify';
import { isConnectionError } from './database.ts';
import { makePrivateFolder } from './private-folders.ts';
import { badRequest, Refusal } from './refusal.ts';

export interface UploadedFile {
  field: string;
  /** The name that the sender gave; never a path to write to. */
  filename: string;
  mimetype: string;
  path: string;
}

export interface ReceivedForm<Sender> {
  sender: Sender;
  fields: Record<string, string>;
  files: UploadedFile[];
  discard(): Promise<void>;
}

/** Which files a route takes, where it takes not just any. */
export interface FileRules {
  /** The name of the form's field; without it any will do. */
  field?: string;
  most: number;
  /** In lower case, with their dots; all others are refused in the sentence. */
  extensions?: { allowed: readonly string[]; refusal: string };
}

/** How many fields are read before it is known who sends them. */
const strangersFields = 20;

/**
 * `admit` answers who sends the form or throws the refusal. It is asked at once when the request has a token, else as
 * soon as the field `token` has arrived, and in any case before the first file.
 */
export async function receiveForm<Sender>(
  request: FastifyRequest,
  admit: (token?: string) => Promise<Sender>,
  { fileLimit: fileSize, accepts: rules }: { fileLimit?: number; accepts?: FileRules } = {},
): Promise<ReceivedForm<Sender>> {
  const fields: ReceivedForm<Sender>['fields'] = {};
  const files: UploadedFile[] = [];
  let sender = request.headers.authorization || !request.isMultipart() ? await admit() : undefined;
  let folder: string | undefined;
  const discard = async () => {
    if (folder) await rm(folder, { recursive: true, force: true });
  };
  if (!request.isMultipart()) return { sender: sender!, fields, files, discard };
  try {
    for await (const part of request.parts(fileSize ? { limits: { fileSize } } : {})) {
      if (part.type === 'field') fields[part.fieldname] = String(part.value ?? '');
      const isDue = part.type === 'file' || fields.token || Object.keys(fields).length >= strangersFields;
      if (isDue) sender ??= await admit(fields.token);
      if (part.type === 'field') continue;
      if (rules) refuseFile(rules, part, files.length);
      folder ??= await makePrivateFolder();
      const path = join(folder, String(files.length));
      await pipeline(part.file, createWriteStream(path, { mode: 0o600 }));
      if (part.file.truncated) throw tooLarge(rules && fileSize);
      files.push({ field: part.fieldname, filename: part.filename, mimetype: part.mimetype, path });
    }
    sender ??= await admit(fields.token);
    return { sender, fields, files, discard };
  } catch (error) {
    await discard();
    // The rest is let pass, or the sender would wait for ever to be rid of it and never see the answer.
    request.raw.unpipe().resume();
    // A full disk has a code. Without one it is the form that ended too early or is none.
    throw error instanceof Refusal || isConnectionError(error) || (error as { code?: string }).code
      ? error
      : badRequest('The files did not arrive complete. Please send them again.');
  }
}

/** What the sender says a file is, for whoever keeps it: it becomes a header again when the file is fetched. */
export function readMediaType(type: string): string | null {
  return /^[\w.+-]+\/[\w.+-]+$/.test(type) ? type : null;
}

function refuseFile(rules: FileRules, { fieldname, filename }: { fieldname: string; filename: string }, count: number) {
  if (rules.field && fieldname !== rules.field)
    throw badRequest(`Unexpected field name. Expected '${rules.field}', got '${fieldname}'`);
  if (count >= rules.most) throw badRequest(`Too many files. Maximum is ${rules.most} files at once.`);
  const { allowed, refusal } = rules.extensions ?? {};
  if (allowed && !allowed.includes(extname(filename).toLowerCase())) throw badRequest(refusal!);
}

function tooLarge(limit: number | undefined): Refusal {
  return limit
    ? badRequest(`File too large. Maximum size is ${limit / 1024 ** 2}MB per file.`)
    : new Refusal(413, 'The file is too large.');
}
