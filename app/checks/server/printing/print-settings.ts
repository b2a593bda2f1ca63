// The company's settings for printing checks. The signature is a column of its own, so that saving one leaves the other.
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { database, query } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import {
  type CheckPositions,
  type CheckPrintSettings,
  DEFAULT_CHECK_POSITIONS,
  readPrintSettings,
} from '../../common/print-settings.ts';

/**
 * Counts base64 characters, not bytes: four characters carry three bytes, so 3,000,000 of them
 * hold 2,250,000 bytes.
 */
const longestSignature = 3_000_000;

/** By what a file of that type is known. */
const pictureTypes: Record<string, RegExp> = {
  'image/png': /^\x89PNG\r\n/,
  'image/jpeg': /^\xff\xd8\xff/,
  'image/gif': /^GIF8/,
  'image/svg+xml': /<svg[\s>]/i,
  'image/webp': /^RIFF.{4}WEBP/s,
};

/**
 * A company that has saved nothing has no row, and reads as defaults with a null signature.
 * Positions are merged by element: a saved date position replaces the default one whole, and the
 * elements not saved keep theirs.
 */
export async function readCheckPrintSettings(
  companyId: number,
): Promise<CheckPrintSettings & { defaults: CheckPositions }> {
  const { rows } = await database.query('SELECT * FROM check_print_settings WHERE company_id = $1', [companyId]);
  const settings = readPrintSettings(rows[0]);
  return {
    ...settings,
    positions: { ...DEFAULT_CHECK_POSITIONS, ...settings.positions },
    signature_image: rows[0]?.signature_image ?? null,
    signature_mime_type: rows[0]?.signature_mime_type ?? null,
    defaults: DEFAULT_CHECK_POSITIONS,
  };
}

/** Replaces everything but the signature. */
export async function saveCheckPrintSettings(companyId: number, body: unknown): Promise<void> {
  await store(companyId, readPrintSettings(body));
}

/**
 * Checks presence, type, length and content in that order, then stores the base64 text as it was
 * sent.
 */
export async function saveSignature(companyId: number, body: unknown): Promise<void> {
  const { signature_image, signature_mime_type } = fieldsOf(body);
  if (typeof signature_image !== 'string' || isEmptyField(signature_image) || isEmptyField(signature_mime_type))
    throw badRequest('Signature image and MIME type are required');
  // A Map finds just the listed types. Indexing the object with a name like 'constructor' would
  // find what it inherits.
  const mark = new Map(Object.entries(pictureTypes)).get(String(signature_mime_type));
  if (!mark) throw badRequest('Invalid image type. Allowed: PNG, JPEG, GIF, SVG, WebP');
  if (signature_image.length > longestSignature) throw badRequest('Signature image too large. Maximum ~2MB.');
  // Buffer.from doesn't throw on characters outside base64, so the text is tested before it is
  // decoded. A data URL fails here because of its colon.
  const isWhole = /^[\w+/]+=*$/.test(signature_image);
  // latin1 turns each byte into one character, so that a pattern such as \x89PNG can match raw
  // bytes. UTF-8 would garble the byte 0x89.
  if (!isWhole || !mark.test(Buffer.from(signature_image, 'base64').toString('latin1')))
    throw badRequest('This file is not the kind of picture that its name says. Save it as a PNG and try again.');
  await store(companyId, { signature_image, signature_mime_type });
}

/**
 * Without a row for the company this changes nothing and still succeeds.
 */
export async function deleteSignature(companyId: number): Promise<void> {
  await query(
    `UPDATE check_print_settings SET signature_image = NULL, signature_mime_type = NULL, updated_at = now()
     WHERE company_id = $1`,
    [companyId],
  );
}

/**
 * Inserts the company's row or updates just the columns named, which is how settings and signature
 * leave each other alone. For the signature, $1 is the company, $2 the image and $3 its type. The
 * keys are written into the SQL text itself, so they must be column names of the table, and there
 * must be at least one.
 */
async function store(companyId: number, columns: Record<string, unknown>): Promise<void> {
  const names = Object.keys(columns);
  await query(
    `INSERT INTO check_print_settings (company_id, ${names.join(', ')})
     VALUES ($1, ${names.map((_, index) => `$${index + 2}`).join(', ')})
     ON CONFLICT (company_id) DO UPDATE
       SET updated_at = now(), ${names.map((name) => `${name} = excluded.${name}`).join(', ')}`,
    [companyId, ...Object.values(columns)],
  );
}
