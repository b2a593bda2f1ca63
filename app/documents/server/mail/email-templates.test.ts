/*
 * Runs the template endpoints against a test server, and checks the usual texts against the
 * variables declared for them. Server and company are created once for the file. The steps of the
 * first test build on each other: it customises, resets, and compares the result with what it read
 * at the start.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { DEFAULT_EMAIL_TEMPLATES, emailTemplateVariables } from '../../common/email-templates.ts';

const server = await startTestServer();
const books = await (await server.register()).createCompany();

test('a company writes its own texts and gets the usual ones back', async () => {
  const read = async () => (await books.get('/api/email-templates')).body;
  const usual = await read();
  assert.deepEqual(Object.keys(usual.templates), Object.keys(emailTemplateVariables));
  assert.deepEqual([usual.email_signature, usual.hide_platform_branding], ['', false]);
  const path = '/api/email-templates/invoice';
  // An empty subject counts as none: the usual one is read back, while is_custom is true because a
  // row exists.
  await books.put(path, { subject_template: '', body_template: 'Hello {{customer_name}}' });
  const { subject_template, body_template, is_custom, is_active } = (await read()).templates.invoice;
  assert.deepEqual(
    [subject_template, body_template, is_custom, is_active],
    [DEFAULT_EMAIL_TEMPLATES.invoice.subject, 'Hello {{customer_name}}', true, true],
  );
  // Plain objects inherit this name, so it is refused only if the type is looked up among own
  // keys.
  assert.equal((await books.put('/api/email-templates/constructor', {})).body.error, 'Invalid template type');
  await books.put('/api/email-signature', { email_signature: ' Ada ' });
  assert.equal((await read()).email_signature, 'Ada');
  // Clearing the signature leaves the branding flag as the one difference in the final comparison.
  await books.put('/api/email-signature', { email_signature: '', hide_platform_branding: true });
  assert.equal((await books.delete(path)).body.message, 'Template reset to default');
  assert.deepEqual(await read(), { ...usual, hide_platform_branding: true });
});

test('the usual texts fill in only what their e-mail knows', () => {
  for (const [type, { subject, body }] of Object.entries(DEFAULT_EMAIL_TEMPLATES)) {
    const used = [...`${subject}${body}`.matchAll(/\{\{(.*?)\}\}/g)].map(([, name]) => name!);
    const known: readonly string[] = emailTemplateVariables[type as keyof typeof emailTemplateVariables];
    assert.deepEqual(
      used.filter((name) => !known.includes(name)),
      [],
    );
  }
});
