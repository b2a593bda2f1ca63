/*
 * Drives 1099 filing end to end: requests go to a test server, which talks to a simulated e-file
 * service, and the tests check the answers, the stored rows and what the service holds. Server,
 * service and owner are shared, while each test opens a company of its own. The service's records,
 * fates and wrong numbers therefore outlive a test. The submission test counts all records from
 * zero, so no test that submits forms may run before it; later ones compare with an earlier count
 * or look at the newest record.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { openBooks } from '../../../../tools/testing/books.ts';
import { efileAccount, startEfileService } from '../../../../tools/testing/efile-service.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';
import { createTransaction } from '../../../ledger/server/journal/journal.ts';

const service = await startEfileService();
const server = await startTestServer();
const owner = await server.register();
const payer = {
  payer_name: 'Harbour Hotel LLC',
  payer_tin: '12-3456789',
  payer_address1: '1 Quay',
  payer_city: 'Portland',
  payer_state: 'ME',
  payer_zip: '04101',
  payer_phone: '(207) 555-0123',
};
/**
 * The hyphens matter, because no kind of number is chosen with these: Ann and Bob are read as SSN,
 * Cid's 55-5666777 as EIN.
 */
const numbers = { Ann: '123-45-6789', Bob: '987-65-4321', Cid: '55-5666777' };
const unconfigured = /^TaxBandits API credentials not configured/;

/** Books with three contractors who were paid 2,500 each in 2026, and drafts of their forms. */
async function openContractors() {
  const books = await owner.createCompany();
  const { accounts } = await openBooks(books.companyId);
  const vendorIds: number[] = [];
  // Rent is debited and Checking credited by the same amount, so the entry balances. The date puts
  // the payment into tax year 2026, which all forms here are made for.
  const pay = (entity_id: number, amount: number) =>
    createTransaction(books.companyId, null, { transaction_date: '2026-03-01', entity_type: 'vendor', entity_id }, [
      { account_id: accounts.Rent, debit: amount },
      { account_id: accounts.Checking, credit: amount },
    ]);
  // Entries come in the order Ann, Bob, Cid, so vendorIds[0] is Ann and vendorIds[2] is Cid
  // throughout the tests.
  for (const [name, tin] of Object.entries(numbers)) {
    const address = { address: '2 Hill', city: 'Bath', state: 'ME', zip: '04530' };
    const { id } = (await books.post('/api/vendors', { vendor_name: `${name} Lee`, ...address })).body;
    await books.patch(`/api/vendors/${id}/1099`, { is_1099_eligible: true, tin });
    await pay(id, 2500);
    vendorIds.push(id);
  }
  // Without an argument it asks for all three vendors; tests pass their own list to try joined or
  // unknown ones.
  const generate = (ids: unknown[] = vendorIds) => books.post('/api/1099/generate', { vendorIds: ids, taxYear: 2026 });
  const forms = async () => (await books.get('/api/1099/forms?taxYear=2026')).body.forms;
  const statuses = async () => (await forms()).map((form: any) => form.status).join(' ');
  // Sends the ids of all forms whatever their status. The server has to pick those that still
  // wait, which is what makes repeated submits a useful test.
  const submit = async () =>
    books.post('/api/1099/taxbandits/submit', { formIds: (await forms()).map(({ id }: any) => id), taxYear: 2026 });
  const transmit = (submissionId: string, recordIds?: string[]) =>
    books.post('/api/1099/taxbandits/transmit', { submissionId, recordIds });
  // Payer details and credentials must be stored before the business is created, since that
  // request is built from the saved settings.
  const register = async () => {
    await books.put('/api/1099/settings', payer);
    await books.put('/api/1099/taxbandits/settings', efileAccount);
    return books.post('/api/1099/taxbandits/create-business', { email: 'office@harbour.example' });
  };
  // Fails early if the drafts are missing, so that later assertions about statuses start from
  // three forms.
  assert.equal((await generate()).body.generated.length, 3);
  return { books, vendorIds, pay, generate, forms, statuses, submit, transmit, register };
}

/** The answers of the service that were lost long ago. */
const letTimePass = () => query("UPDATE form_1099s SET claimed_at = claimed_at - interval '1 hour'");

test('the account at the service is kept without showing its keys', async () => {
  const books = await owner.createCompany();
  const path = '/api/1099/taxbandits';
  assert.deepEqual((await books.get('/api/1099/settings')).body, {});
  await expectRefusal(books.post(`${path}/test-connection`), 400, unconfigured);
  await expectRefusal(books.post(`${path}/create-business`), 500, unconfigured);
  for (const name of ['transmit', 'draft-pdf', 'pdf'])
    await expectRefusal(books.post(`${path}/${name}`, {}), 400, 'Submission ID required');

  await books.put(`${path}/settings`, { ...efileAccount, tb_environment: 'Production' });
  await books.put('/api/1099/settings', { ...payer, efile_api_key: 'key-1234' });
  // A partial update: the name saved one step earlier must survive it, which the comparison below
  // checks.
  await books.put('/api/1099/settings', { payer_city: 'Bath' });
  // Keys come back as eight dots and their last four characters, so key-1234 is shown as
  // ••••••••1234.
  const shown = (await books.get('/api/1099/settings')).body;
  assert.deepEqual(
    [shown.tb_client_secret, shown.tb_user_token, shown.efile_api_key, shown.payer_name, shown.payer_city],
    ['••••••••ient', '••••••••en-7', '••••••••1234', 'Harbour Hotel LLC', 'Bath'],
  );
  // Sends the masked keys back, as a settings page would on saving. The connection test that
  // follows succeeds only if the dots have not replaced the stored keys.
  await books.put(`${path}/settings`, { ...shown, tb_environment: 'sandbox' });
  assert.deepEqual((await books.post(`${path}/test-connection`)).body.environment, 'sandbox');
  // Looks at the raw row, past the masking of the API, to see that the keys are not stored in
  // readable form.
  const { rows } = await query('SELECT * FROM form_1099_settings WHERE company_id = $1', [books.companyId]);
  assert.doesNotMatch(JSON.stringify(rows), /secret-of-client|user-token-7|key-1234/);
  await books.put(`${path}/settings`, { tb_client_secret: 'wrong' });
  await expectRefusal(books.post(`${path}/test-connection`), 400, 'TaxBandits auth failed: Invalid signature');
  await books.put(`${path}/settings`, { tb_client_id: '' });
  await expectRefusal(books.post(`${path}/test-connection`), 400, unconfigured);

  // Saves a payer number, registers again and returns what the service was sent. The account is
  // saved anew each time because the steps above left it with credentials that do not work.
  const isEin = async (payer_tin: string) => {
    await books.put('/api/1099/settings', { payer_tin });
    await books.put(`${path}/settings`, efileAccount);
    await books.post(`${path}/create-business`, {});
    const { IsEIN, EINorSSN } = service.calls.at(-1)!.body;
    return [IsEIN, EINorSSN];
  };
  // Only the hyphen after two digits makes an EIN. Nine bare digits and the 3-2-4 pattern both
  // give false, while the digits sent are the same in all three cases.
  assert.deepEqual(await isEin('12-3456789'), [true, '123456789']);
  assert.deepEqual(await isEin('123456789'), [false, '123456789']);
  assert.deepEqual(await isEin('123-45-6789'), [false, '123456789']);
});

test('forms are submitted and transmitted once, and then keep what they said', async () => {
  const { books, vendorIds, generate, forms, statuses, submit, transmit, register } = await openContractors();
  await books.put('/api/1099/taxbandits/settings', efileAccount);
  // Credentials alone are not enough: without a stored business id the submission stops before any
  // form is claimed.
  await expectRefusal(submit(), 400, /^Register your business/);
  assert.equal((await register()).body.businessId, 'business-1');
  // The service will refuse Bob's number, which it knows as bare digits. Cid fails earlier, on our
  // side, so one submit covers both kinds of failure.
  service.wrongNumbers.add('987654321');
  // Saving a vendor with just a name clears the address, so Cid's draft becomes incomplete.
  await books.put(`/api/vendors/${vendorIds[2]}`, { vendor_name: 'Cid Lee' });
  // Ann is accepted. The reasons found in the books come first in the message, then the complaints
  // of the service, so Cid stands before Bob.
  const first = (await submit()).body;
  assert.deepEqual(
    [first.formsSubmitted, first.message],
    [
      1,
      '1 form submitted to TaxBandits. Not submitted: Cid Lee has no address, city, state, ZIP code. ' +
        'Bob Lee: TIN ***-**-4321 is not valid.',
    ],
  );
  // Bob was claimed and then released after the refusal, while Cid was not claimed at all. Both
  // are drafts again or still.
  assert.equal(await statuses(), 'submitted draft draft');
  const [record] = service.records;
  assert.deepEqual([record!.recipient.TIN, record!.recipient.TINType, record!.amount], ['123456789', 'SSN', 2500]);

  service.wrongNumbers.clear();
  await books.put(`/api/vendors/${vendorIds[2]}`, {
    vendor_name: 'Cid Lee',
    address: '2 Hill',
    city: 'Bath',
    state: 'ME',
    zip: '04530',
  });
  // Two submits at once compete for Bob and Cid. One claims both and gets 200, the other finds
  // nothing waiting and gets 400; three records in total prove that neither form went out twice.
  const together = await Promise.all([submit(), submit()]);
  assert.deepEqual(together.map(({ status }) => status).toSorted(), [200, 400]);
  assert.deepEqual([service.records.length, await statuses()], [3, 'submitted submitted submitted']);

  const [ann, bob, cid] = await forms();
  // Forms sent in one request share a submission id, so transmitting Bob alone needs his record id
  // as well.
  assert.equal(bob.tb_submission_id, cid.tb_submission_id);
  assert.equal((await transmit(bob.tb_submission_id, [bob.tb_record_id])).status, 200);
  assert.equal(await statuses(), 'submitted filed submitted');
  // The same record again: it is filed by now, and a transmission claims submitted forms only.
  await expectRefusal(transmit(bob.tb_submission_id, [bob.tb_record_id]), 400, /^No form of this submission waits/);
  await transmit(cid.tb_submission_id, [cid.tb_record_id]);
  // Without record ids the whole submission is transmitted, here just Ann's form.
  await transmit(ann.tb_submission_id);
  assert.equal(await statuses(), 'filed filed filed');

  // Changes the status at the service; the request that follows has the server read it and store
  // it as irs_status.
  for (const each of service.records) each.status = 'ACCEPTED';
  await books.get(`/api/1099/taxbandits/status?submissionId=${ann.tb_submission_id}`);
  // Changes the vendor after filing. The filed form must still show Ann Lee at 2 Hill, as it was
  // sent.
  await books.put(`/api/vendors/${vendorIds[0]}`, { vendor_name: 'Ann Moved', address: 'Elsewhere' });
  const { generated, errors } = (await generate()).body;
  assert.deepEqual([generated, errors.length], [[], 3]);
  const filed = (await books.get(`/api/1099/forms/${ann.id}`)).body;
  assert.deepEqual(
    [filed.status, filed.irs_status, filed.vendor_name, filed.address, filed.tin, filed.payer.payer_name],
    ['filed', 'ACCEPTED', 'Ann Lee', '2 Hill', '***-**-6789', 'Harbour Hotel LLC'],
  );
  await expectRefusal(books.delete(`/api/1099/forms/${ann.id}`), 400, 'Form not found or cannot delete non-draft form');
  // Casting the whole row to text searches every column at once, including any added later.
  const { rows } = await query('SELECT form::text FROM form_1099s form');
  // Four digits alone may stand in what is encrypted.
  assert.doesNotMatch(JSON.stringify(rows), /123-?45-?6789|987-?65-?4321/);

  // The sandbox was a rehearsal: nothing of it has reached the tax office.
  await books.put('/api/1099/taxbandits/settings', { tb_environment: 'production' });
  assert.equal(await statuses(), 'draft draft draft');
});

test('a form whose answer was lost is never sent a second time', async () => {
  const { forms, statuses, submit, transmit, register } = await openContractors();
  await register();
  // Earlier tests have left records at the service, so this one counts from here.
  const before = service.records.length;
  const sent = () => service.records.length - before;

  service.fates.set('Form1099NEC/Create', 'down');
  await expectRefusal(submit(), 500, /not known yet whether the forms have arrived/);
  assert.equal(await statuses(), 'submitting submitting submitting');
  // The service's list lacks the forms, but the claim is too young to be given up, so they stay
  // claimed and nothing waits.
  await expectRefusal(submit(), 400, 'None of these forms waits to be submitted.');
  assert.equal(sent(), 0);
  // One hour is well beyond the ten minutes after which a claim unknown to the service is
  // released.
  await letTimePass();
  // Done, but neither the answer nor the question about it arrives.
  service.fates.set('Form1099NEC/Create', 'timed out');
  service.fates.set('Form1099NEC/List', 'lost');
  await submit();
  await letTimePass();
  service.fates.clear();
  // The answer is not checked, since a submit that settles its lost forms by the lookup may have
  // nothing left to claim and refuse. What counts is three records for three forms.
  await submit();
  assert.deepEqual([sent(), await statuses()], [3, 'submitted submitted submitted']);

  const [{ tb_submission_id: id }] = await forms();
  // Both the transmission and the question about its outcome fail, so the forms can be neither
  // filed nor put back.
  service.fates.set('Form1099NEC/Transmit', 'lost');
  service.fates.set('Form1099NEC/Status', 'down');
  await expectRefusal(transmit(id), 500, /^TaxBandits has not said yet/);
  assert.equal(await statuses(), 'transmitting transmitting transmitting');
  // This attempt first reads the status, which is answered now and files the forms. Nothing is
  // left to claim, hence the refusal together with three filed forms.
  await expectRefusal(transmit(id), 400, /^No form of this submission waits/);
  assert.equal(await statuses(), 'filed filed filed');
});

test('a form that was submitted can be taken back until it is transmitted', async () => {
  const { books, vendorIds, forms, statuses, submit, transmit, register } = await openContractors();
  await register();
  await submit();
  // Read before anything is withdrawn: these objects keep the record ids that a withdrawal clears
  // from the rows.
  const [ann, bob, cid] = await forms();
  const withdraw = ({ id }: any) => books.post(`/api/1099/forms/${id}/withdraw`);
  const isThere = ({ tb_record_id }: any) => service.records.some(({ RecordId }) => RecordId === tb_record_id);

  assert.equal((await withdraw(ann)).status, 200);
  assert.deepEqual([isThere(ann), await statuses()], [false, 'draft submitted submitted']);
  // The withdrawn form is a draft again, so a corrected number reaches the next submission.
  await books.patch(`/api/vendors/${vendorIds[0]}/1099`, { tin: '123-45-6780' });
  await submit();
  assert.equal(service.records.at(-1)!.recipient.TIN, '123456780');

  // The answer to the deletion is lost, but the service's list no longer has the record, and that
  // is enough to make Bob's form a draft.
  service.fates.set('Form1099NEC/Delete', 'lost');
  await withdraw(bob);
  assert.deepEqual([isThere(bob), await statuses()], [false, 'submitted draft submitted']);

  // Nobody knows whether it is gone: it is neither transmitted nor written anew before the service has said so.
  service.fates.set('Form1099NEC/Delete', 'down');
  service.fates.set('Form1099NEC/List', 'down');
  await expectRefusal(withdraw(cid), 500, /^TaxBandits has not said yet/);
  // The claim has cleared the submission id and changed the status, so a transmission cannot pick
  // this form up.
  await expectRefusal(transmit(cid.tb_submission_id), 400, /^No form of this submission waits/);
  // Settles two forms in one go: Cid's is found in the list and gets its record back, Bob's draft
  // is sent as a new one.
  await submit();
  assert.equal(await statuses(), 'submitted submitted submitted');
  assert.ok(isThere(cid), 'It was found again, not sent anew');

  // Ann and Bob have gone out again under newer submissions, so Cid's is the only form left in
  // this one.
  await transmit(cid.tb_submission_id);
  await expectRefusal(withdraw(cid), 400, /^Only a form that was submitted and not yet transmitted/);
  // Sent from the service's own pages.
  const [, late] = await forms();
  service.records.find(({ RecordId }) => RecordId === late.tb_record_id)!.status = 'TRANSMITTED';
  await expectRefusal(withdraw(late), 400, 'Nothing to delete');
  // Bob's row was cleared for the withdrawal; its status shows that the refusal put it back.
  assert.equal(await statuses(), 'submitted submitted filed');
});

test('joined names get one form, and one that went out before stays the only one', async () => {
  const { books, vendorIds, generate, forms, statuses, submit, register } = await openContractors();
  const [ann, bob, cid] = vendorIds as [number, number, number];
  await books.patch(`/api/vendors/${bob}/same-person`, { same_person_as_id: ann });
  // Bob and Ann now lead to one recipient, so asking for both gives a single form of 2,500 + 2,500
  // = 5,000. The unknown id is reported without stopping the rest.
  const { generated, errors } = (await generate([bob, ann, 999_999])).body;
  assert.deepEqual(
    [generated.map((each: any) => [each.vendorName, each.amount]), errors],
    [[['Ann Lee', 5000]], [{ vendorId: 999_999, error: 'Vendor not found' }]],
  );
  // There were three drafts; Bob's own is gone since Ann's form covers him.
  assert.equal((await forms()).length, 2);
  const [draft] = await forms();
  assert.equal((await books.delete(`/api/1099/forms/${draft.id}`)).body.success, true);

  await register();
  await submit();
  // Cid's form went out under his own name before he was joined to Ann. Ann now gets no form, as
  // it would report his payments again.
  await books.patch(`/api/vendors/${cid}/same-person`, { same_person_as_id: ann });
  assert.deepEqual((await generate([ann])).body.errors, [
    { vendorId: ann, error: 'The 2026 form of Ann Lee has already been submitted' },
  ]);
  assert.equal(await statuses(), 'submitted');
});

test('a draft follows the books until it leaves, and what it reported is reported once', async () => {
  const { books, vendorIds, pay, generate, forms, submit, register } = await openContractors();
  const [ann, bob, cid] = vendorIds as [number, number, number];
  const amounts = async () => (await forms()).map((form: any) => [form.vendor_name, form.nonemployee_compensation]);
  await register();
  await pay(ann, 100.5);
  await books.patch(`/api/vendors/${cid}/same-person`, { same_person_as_id: ann });
  await books.patch(`/api/vendors/${bob}/1099`, { is_1099_eligible: false });
  // Ann's draft follows the books without being generated again: 2,500 + 100.50 of her own and
  // Cid's 2,500 make 5,100.50.
  assert.deepEqual(await amounts(), [
    ['Ann Lee', '5100.50'],
    ['Bob Lee', '2500.00'],
  ]);
  assert.deepEqual((await submit()).body.unsent, ['Bob Lee is not marked as a 1099 contractor.']);
  assert.equal(service.records.at(-1)!.amount, 5100.5);
  // Nine digits without hyphens and without a chosen kind could be either number, so the form is
  // held back.
  await books.patch(`/api/vendors/${bob}/1099`, { is_1099_eligible: true, tin: '987654321' });
  await expectRefusal(submit(), 400, 'Bob Lee has no kind of taxpayer number (SSN or EIN).');
  await pay(ann, 1);
  assert.equal((await amounts())[0][1], '5100.50', 'What was submitted stays');

  // Separating Cid again does not free his payments: they were reported on Ann's form, so he gets
  // none of his own.
  await books.patch(`/api/vendors/${cid}/same-person`, { same_person_as_id: null });
  assert.deepEqual((await generate([cid])).body.errors, [
    { vendorId: cid, error: 'The 2026 form of Cid Lee has already been submitted' },
  ]);
});
