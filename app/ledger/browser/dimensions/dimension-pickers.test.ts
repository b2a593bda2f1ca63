/*
 * Checks in a browser that journal entries keep and change their class and dimension values
 * correctly. Records are prepared through the server's API, the entry is opened and saved in the
 * page, and the tags are then read back from the server. One test is about values that are
 * inactive or lists that fail to load, the other about how values are offered and required ones
 * demanded. Both start from a new company with classes tracked and locations not.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { openBooks } from '../../../../tools/testing/books.ts';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { type CompanySession, startTestServer } from '../../../../tools/testing/server.ts';

const owner = await (await startTestServer()).register();
const { page, signIn, notice } = await openBrowser();

const combo = (label: string) => page.getByRole('combobox', { name: label, exact: true });
const save = () => page.getByRole('button', { name: 'Save Entry' }).click();
/**
 * Reads the select behind the combo box, so the placeholder is part of the list, and the order is
 * that in which the options were drawn.
 */
const optionsOf = (label: string) =>
  page
    .locator(`.dp-dim-select[aria-label="${label}"] option`)
    .evaluateAll((options) => options.map((each) => each.textContent));

let books: CompanySession;
let lines: object[];

beforeEach(async () => {
  books = await owner.createCompany();
  const { accounts } = await openBooks(books.companyId);
  // One balanced entry, 50 on each side, which both tests post as it is.
  lines = [
    { accountId: accounts.Rent, debitAmount: 50 },
    { accountId: accounts.Checking, creditAmount: 50 },
  ];
  await books.put('/api/tracking-settings', { track_classes: true, track_locations: false });
  await signIn(books);
  await page.waitForFunction(() => performance.getEntriesByName('usable').length > 0);
});

const create = async (path: string, body: object) => (await books.post(path, body)).body;

/** A required dimension with values on three levels, and one without any. */
async function createDimensions() {
  const region = await create('/api/tracking-dimensions', { label_singular: 'Region', is_required: true });
  const values = `/api/tracking-dimensions/${region.id}/values`;
  const north = await create(values, { name: 'North' });
  const york = await create(values, { name: 'York', parent_id: north.id });
  const mill = await create(values, { name: 'Mill', parent_id: york.id });
  await create('/api/tracking-dimensions', { label_singular: 'Project' });
  return { region, values, york, mill };
}

/**
 * Without an id `entry` is undefined, and the modal gets no record. With one, the page receives
 * the entry just as the server returns it.
 */
const openEntry = async (id?: number) => {
  const entry = id && (await books.get(`/api/transactions/${id}`)).body;
  await page.evaluate((entry) => (window as any).openGeneralJournalModal(entry), entry);
};

const tagsOf = async (id: number) => {
  const { body: entry } = await books.get(`/api/transactions/${id}`);
  return {
    class: entry.class_id,
    lines: entry.entries.map((line: { class_id: number | null }) => line.class_id),
    values: entry.tracking_assignments.map((each: { value_name: string }) => each.value_name),
  };
};

test('an entry keeps what it is tagged with when that is out of use, and when the lists do not load', async () => {
  const { region, values, mill } = await createDimensions();
  const shop = await create('/api/classes', { name: 'Shop' });
  // The class is given for the entry alone, yet the server puts it on both lines and lists it
  // among the assignments, as `before` shows.
  const { id } = await create('/api/transactions', {
    transactionDate: '2026-01-10',
    class_id: shop.id,
    tracking_assignments: [{ dimension_id: region.id, value_id: mill.id }],
    entries: lines,
  });
  await books.put(`/api/classes/${shop.id}`, { is_active: false });
  await books.patch(`${values}/${mill.id}`, { is_active: false });
  const before = await tagsOf(id);
  assert.deepEqual(before, { class: shop.id, lines: [shop.id, shop.id], values: ['Shop', 'Mill'] });

  // The first round runs with everything loading. The others let one request each answer with
  // status 500, and the tags must come out the same.
  for (const broken of [
    null,
    `**${values}`,
    '**/api/tracking-dimensions',
    '**/api/classes',
    '**/api/tracking-settings',
  ]) {
    // Lists that were read before would hide the failure.
    await page.reload();
    await page.waitForFunction(() => performance.getEntriesByName('usable').length > 0);
    if (broken) await page.route(broken, (route) => route.fulfill({ status: 500, json: { error: 'Out of order' } }));
    await openEntry(id);
    // 'Mill' stands without its parents here: an inactive value is not among the drawn options, so
    // the picker adds it under the name stored with the assignment.
    if (!broken)
      assert.deepEqual(
        [await combo('Class').inputValue(), await combo('Region').inputValue()],
        ['Shop (inactive)', 'Mill'],
      );
    await page.locator('#journalDescription').fill(`Changed while this fails: ${broken}`);
    await save();
    await notice('Journal entry updated');
    // A list that failed leaves its field out of the save, and an absent field keeps what is
    // stored. Sending an empty value instead would remove the tag.
    assert.deepEqual(await tagsOf(id), before, `${broken}`);
    if (broken) await page.unroute(broken);
  }
});

test('values are offered by their place, and a required dimension is asked for', async () => {
  // Stored before there is anything required, so the entry opens without tags.
  const { id } = await create('/api/transactions', { transactionDate: '2026-01-10', entries: lines });
  const { values, york } = await createDimensions();
  // York is the middle of three levels. Taken out of use it is no longer offered itself, but it
  // still appears in the path of Mill.
  await books.patch(`${values}/${york.id}`, { is_active: false });
  const web = await create('/api/classes', { name: 'Web' });

  // Class is itself a dimension, found by its key, and can therefore be made required in the same
  // way as Region.
  const { dimensions } = (await books.get('/api/tracking-dimensions')).body;
  const classes = dimensions.find((dimension: { dimension_key: string }) => dimension.dimension_key === 'class');
  await books.patch(`/api/tracking-dimensions/${classes.id}`, { is_required: true });

  await openEntry(id);
  assert.equal(await page.locator('#journalClassField span').first().innerText(), 'Class *');
  // Labels are full paths, in the order of the server's list; a required dimension has a
  // placeholder of its own.
  assert.deepEqual(await optionsOf('Region'), ['-- Required --', 'North › York › Mill', 'North']);
  assert.deepEqual(await optionsOf('Project'), ['-- No Project --']);
  assert.equal(await page.locator('#journalLocationField').isVisible(), false);
  await save();
  // The notice names both missing dimensions at once, and the entry stays open for the choices
  // that follow.
  await notice('Required dimension(s) missing: Class, Region');

  // Part of a name in any case is enough: 'mill' finds 'North › York › Mill', and Enter takes it.
  await combo('Region').fill('mill');
  await page.keyboard.press('Enter');
  await combo('Class').fill('we');
  await page.keyboard.press('Enter');
  await save();
  await notice('Journal entry updated');
  assert.deepEqual(await tagsOf(id), { class: web.id, lines: [web.id, web.id], values: ['Web', 'Mill'] });
});
