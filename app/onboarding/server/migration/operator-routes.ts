// The operator's tools. The reports stay on this computer: they are read and imported here, and what travels are the answers.
import { readFile } from 'node:fs/promises';
import { extname } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { refusalOf } from '../../../frame/server/answers.ts';
import { type Author, authorOf } from '../../../frame/server/audit.ts';
import { database } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { Answer, type CompanyCall, type Route, readId } from '../../../frame/server/routes.ts';
import { digestOf } from '../../../practice/server/remote/identity.ts';
import type { MigrationJob } from '../../common/migration/answers.ts';
import { storedFile } from './files.ts';
import { awaitOutcome, claimImport, noteWork, type Outcome } from './import-claims.ts';
import { kindsOfJob } from './job-routes.ts';
import { findJob, listFiles, shownJob } from './jobs.ts';
import { requireOperator } from './operators.ts';
import { isParser, type ParserName, WHITE_GLOVE_PARSERS } from './parsers.ts';

/** Of one answer. The relay drops the line at messages of more than 1,000,000 bytes, and texts grow on their way. */
const WHITE_GLOVE_MAX_CONTENT_BYTES = 450_000;
/** Calls over the relay end after 25 seconds. */
const patienceMs = 20_000;
/**
 * Names with these endings travel as UTF-8 text, anything else as base64. The ending is
 * lower-cased before the look-up, so a new entry has to be in lower case and carry its dot.
 */
const texts = ['.csv', '.iif', '.txt'];

interface StoredFile {
  id: number;
  file_kind: string;
  original_name: string;
  stored_path: string;
  size_bytes: string;
}

/** The current job and the file of that id, where it belongs to both. */
export async function whiteGloveStoredFile(
  companyId: number,
  fileId: unknown,
): Promise<{ job: MigrationJob | null; file: StoredFile | null }> {
  // The row has to match the company's current job as well as the company, so a file that belongs
  // to another job isn't found, even by its right id.
  const job = await findJob(companyId);
  const { rows } = await database.query<StoredFile>(
    'SELECT * FROM white_glove_files WHERE id = $1 AND job_id = $2 AND company_id = $3',
    [readId(fileId), job?.id, companyId],
  );
  return { job, file: rows[0] ?? null };
}

async function findFile(call: CompanyCall): Promise<{ job: MigrationJob; file: StoredFile }> {
  // The right to be here is checked before anything is looked up, so whoever lacks it gets that
  // refusal and doesn't learn which ids exist.
  await requireOperator(call);
  const { job, file } = await whiteGloveStoredFile(call.companyId, call.params.id);
  if (!job || !file) throw notFound('File not found on this job');
  return { job, file };
}

async function readOperatorJob(call: CompanyCall) {
  await requireOperator(call);
  const job = await findJob(call.companyId);
  if (!job) throw notFound('No open migration');
  const files = await listFiles(job.id);
  return { job: shownJob(job), files, ...kindsOfJob(job, files) };
}

async function readContent(call: CompanyCall) {
  const { file } = await findFile(call);
  // The recorded size is checked before the disk is touched. The limit leaves room for what the
  // encoding adds: base64 writes four characters for three bytes, so 450,000 bytes become 600,000
  // characters, still below the 1,000,000 bytes at which the relay gives up.
  if (Number(file.size_bytes) > WHITE_GLOVE_MAX_CONTENT_BYTES)
    throw new Refusal(413, 'File too large to read over the relay; use the parse endpoint');
  const content = await readFile(await storedFile(file.stored_path)).catch((error) => {
    throw error.code === 'ENOENT' ? new Refusal(500, 'The stored file is missing from disk') : error;
  });
  const encoding = texts.includes(extname(file.original_name).toLowerCase()) ? 'utf8' : 'base64';
  return {
    ...{ id: file.id, kind: file.file_kind, name: file.original_name, size: content.length, encoding },
    content: content.toString(encoding),
  };
}

function readParser(body: unknown): { parser: ParserName; fields: Record<string, unknown> } {
  const { parser, fields } = fieldsOf(body);
  if (!isParser(parser)) throw badRequest(`parser must be one of: ${Object.keys(WHITE_GLOVE_PARSERS).join(', ')}`);
  return { parser, fields: fieldsOf(fields) };
}

async function parse(call: CompanyCall) {
  const { parser, fields } = readParser(call.body);
  const { file } = await findFile(call);
  const source = { path: await storedFile(file.stored_path), filename: file.original_name };
  // No claim is made and no outcome kept here, unlike in importFile. An Answer goes out as the
  // parser made it; a plain object is cut to size first.
  const read = await WHITE_GLOVE_PARSERS[parser].parse({ call, source, kind: file.file_kind, fields });
  console.log(`File ${file.id} of company ${call.companyId} was read as ${parser}`);
  return read instanceof Answer ? read : cutToSize(read);
}

/** An answer that is too long for the relay carries the first records, and says how many there are. */
export function cutToSize(answer: object): object {
  // Bytes of the JSON text are measured and not characters, since the limit is one of bytes: "é"
  // is one character and takes two bytes.
  const size = (value: unknown) => Buffer.byteLength(JSON.stringify(value));
  const whole = size(answer);
  if (whole <= WHITE_GLOVE_MAX_CONTENT_BYTES) return answer;
  const lists = Object.entries(answer).filter((entry): entry is [string, unknown[]] => Array.isArray(entry[1]));
  // The list to be cut is the one that takes the most bytes, which needn't be the one with the
  // most records. The other fields go out whole.
  const [name, records] = lists.reduce((longest, each) => (size(each[1]) > size(longest[1]) ? each : longest));
  // What the other fields take is set aside first, and 100 bytes more for `total` and `is_cut`. An
  // answer of 600,000 bytes whose longest list takes 580,000 has 20,000 of other fields, which
  // leaves 450,000 - 20,000 - 100 = 429,900 for records.
  let room = WHITE_GLOVE_MAX_CONTENT_BYTES - (whole - size(records)) - 100;
  const shown: unknown[] = [];
  for (const record of records) {
    // The 1 is for the comma between records. The loop ends at the first record that doesn't fit,
    // even if a later one would, so what is shown is the unbroken beginning of the list.
    room -= size(record) + 1;
    if (room < 0) break;
    shown.push(record);
  }
  return { ...answer, [name]: shown, total: records.length, is_cut: true };
}

/** What runs in this process, by file and part: the same call joins it. */
const running = new Map<string, Promise<Outcome>>();

async function importFile(call: CompanyCall) {
  const { parser, fields } = readParser(call.body);
  const { job, file } = await findFile(call);
  // One file may be imported in several parts, one for each parser and data type. Without a data
  // type the part is the parser's name alone, with no blank behind it: file 12 then has the key
  // "12 trial-balance".
  const part = [parser, fields.dataType].filter(Boolean).join(' ');
  const key = `${file.id} ${part}`;
  const choices = fieldsOf(fieldsOf(call.body).choices);
  const asked = digestOf(JSON.stringify([fields, choices]));
  // Work that already runs here is joined without a new claim. Otherwise claimImport decides
  // whether this call may start the import.
  const isOurs = running.has(key) || (await claimImport(call.companyId, file.id, part, asked));
  // The map is asked again because another call may have started the same work while the claim was
  // awaited. Nothing is awaited between this look and `running.set`, so two calls can't both start
  // it.
  if (isOurs && !running.has(key)) {
    const work = runImport(authorOf(call), call, { job, file, parser, part, fields, choices });
    running.set(key, work);
    // The entry goes once runImport has tried to store the outcome. From then on the same call has
    // to go through the claim again.
    void work.finally(() => running.delete(key));
  }
  // Whichever comes first is the answer. After 20 seconds that is null, and the caller hears
  // `running: true` while the import goes on. Work that was not started in this process is awaited
  // through awaitOutcome instead of the map.
  const outcome = await Promise.race([
    running.get(key) ?? awaitOutcome(file.id, part, patienceMs),
    delay(patienceMs, null),
  ]);
  if (!outcome) return { running: true };
  return new Answer(outcome.status, cutToSize(outcome.body));
}

interface AskedImport {
  job: MigrationJob;
  file: StoredFile;
  parser: ParserName;
  part: string;
  fields: Record<string, unknown>;
  choices: Record<string, unknown>;
}

/** Never rejects: a refusal is an outcome as well, and waits for whoever asks again. */
async function runImport(author: Author, call: CompanyCall, asked: AskedImport): Promise<Outcome> {
  const { job, file, parser, part, fields, choices } = asked;
  // Every 10 seconds the row is marked as still being worked on. A mark that fails is let go,
  // since it must not end the import itself.
  const beat = setInterval(() => void noteWork(file.id, part).catch(() => {}), 10_000);
  const outcome = await (async (): Promise<Outcome> => {
    try {
      const source = { path: await storedFile(file.stored_path), filename: file.original_name };
      const body = await WHITE_GLOVE_PARSERS[parser].run(
        { call, source, kind: file.file_kind, fields },
        author,
        job,
        choices,
      );
      return body instanceof Answer
        ? { status: body.status, body: fieldsOf(body.body) }
        : { status: 200, body: fieldsOf(body) };
    } catch (error) {
      // A refusal keeps its own status, message and flags. Any other error is logged in full here,
      // while the caller gets status 500 and a general sentence without its details.
      const refusal = refusalOf(error);
      if (!refusal) console.error('A file of a migration could not be imported:', error);
      const sentence = 'The import stopped for an unexpected reason, and nothing of it was saved. Please try again.';
      return { status: refusal?.status ?? 500, body: { error: refusal?.message ?? sentence, ...refusal?.flags } };
    }
  })();
  clearInterval(beat);
  // If the outcome can't be stored, that is only logged: callers who wait for the promise in this
  // process still receive it.
  await database
    .query('UPDATE white_glove_imports SET outcome = $3, worked_on_at = now() WHERE file_id = $1 AND part = $2', [
      file.id,
      part,
      JSON.stringify(outcome),
    ])
    .catch((error) => console.error('The outcome of an import could not be kept:', error));
  return outcome;
}

const path = '/api/white-glove/operator';
/**
 * The people's decisions about the records come in the body of the import, so this route takes up
 * to 5 MiB (5,242,880 bytes).
 */
const longChoices = 5 * 1024 * 1024;

export const operatorRoutes: Route[] = [
  { method: 'GET', path: `${path}/job`, failure: 'Failed to read the job', handle: readOperatorJob },
  { method: 'GET', path: `${path}/files/:id/content`, failure: 'Failed to read the file', handle: readContent },
  { method: 'POST', path: `${path}/files/:id/parse`, failure: 'Failed to parse the file', handle: parse },
  {
    method: 'POST',
    path: `${path}/files/:id/import`,
    bodyLimit: longChoices,
    failure: 'Failed to import the file',
    handle: importFile,
  },
];
