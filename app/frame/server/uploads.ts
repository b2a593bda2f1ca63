// Files that come with a form. They lie in a private temporary folder until the answer has been sent.
import { createWriteStream } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import type {} from '@fastify/multipart';
import type { FastifyRequest } from 'fastify';
import { badRequest, Refusal } from './refusal.ts';

export interface UploadedFile {
  field: string;
  /** The name that the sender gave; never a path to write to. */
  filename: string;
  mimetype: string;
  path: string;
}

export interface ReceivedForm {
  fields: Record<string, string>;
  files: UploadedFile[];
  discard(): Promise<void>;
}

export async function receiveForm(request: FastifyRequest): Promise<ReceivedForm> {
  if (!request.isMultipart()) return { fields: {}, files: [], discard: async () => {} };
  const folder = await mkdtemp(join(tmpdir(), 'upload-'));
  const form: ReceivedForm = {
    fields: {},
    files: [],
    discard: () => rm(folder, { recursive: true, force: true }),
  };
  try {
    for await (const part of request.parts()) {
      if (part.type === 'field') {
        form.fields[part.fieldname] = String(part.value ?? '');
        continue;
      }
      const path = join(folder, String(form.files.length));
      await pipeline(part.file, createWriteStream(path, { mode: 0o600 }));
      if (part.file.truncated) throw new Refusal(413, 'The file is too large.');
      form.files.push({ field: part.fieldname, filename: part.filename, mimetype: part.mimetype, path });
    }
    return form;
  } catch (error) {
    await form.discard();
    // A full disk has a code. Without one it is the form that ended too early or is none.
    throw error instanceof Refusal || (error as { code?: string }).code
      ? error
      : badRequest('The files did not arrive complete. Please send them again.');
  }
}
