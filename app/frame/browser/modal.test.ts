import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { openComponent } from '../../../tools/testing/component.ts';

const page = await openComponent(`
  import { html } from './app/frame/browser/draw.ts';
  import { confirmWithOptOut, promptUser, appPrompt } from './app/frame/browser/dialogs.ts';
  import { complainAbout } from './app/frame/browser/form.ts';
  import { closeModal, confirmDialog, markModalSaved, mountModal, openModal } from './app/frame/browser/modal.ts';
  import { watchDialogs } from './app/frame/browser/modal-stack.ts';
  import { request } from './app/frame/browser/request.ts';

  watchDialogs();
  document.body.insertAdjacentHTML('beforeend', '<div class="screen"><button id="opener">New customer</button></div>');
  document.getElementById('opener').onclick = () => openModal('customerModal', 'Ada');
  window.refusal = null;
  window.saved = [];
  window.opening = Promise.resolve();
  mountModal({
    id: 'customerModal',
    title: 'Customer',
    body: html\`<label>Name <input id="name" required></label><label>Find <input id="find" type="search"></label>
      <label>Limit <input id="limit" class="amount-field"></label>\`,
    async onOpen(name) {
      document.getElementById('name').value = '';
      await window.opening;
      document.getElementById('name').value = name;
    },
    async save() {
      await window.saving;
      const name = document.getElementById('name');
      if (name.value === 'Nobody') return complainAbout(name, 'Nobody is no customer');
      if (window.refusal) throw new Error(window.refusal);
      window.saved.push(document.getElementById('name').value);
    },
  });
  mountModal({
    id: 'orderModal',
    title: 'Order',
    body: html\`<label>Goods <input id="goods"></label>\`,
    save: (requestKey) => request('POST', '/api/orders', { request_key: requestKey }),
  });
  mountModal({ id: 'detailsModal', title: 'Details', body: 'Nothing to save here' });
  Object.assign(window, {
    appPrompt, closeModal, confirmDialog, confirmWithOptOut, markModalSaved, openModal, promptUser,
  });
`);

const focused = () => page.evaluate(() => document.activeElement?.id);
const isOpen = (id: string) => page.locator(`#${id}`).isVisible();
const saved = () => page.evaluate(() => (window as any).saved.splice(0));
const question = page.locator('#unsavedChangesModal');

beforeEach(async () => {
  await page.evaluate(async () => {
    const { markModalSaved, closeModal } = window as any;
    Object.assign(window, { refusal: null, opening: Promise.resolve() });
    markModalSaved('customerModal');
    await Promise.all([closeModal('customerModal'), closeModal('detailsModal')]);
  });
  await page.locator('.notice').evaluateAll((notices) => {
    for (const notice of notices) notice.remove();
  });
  await saved();
});

test('a dialog takes the focus, keeps it, and gives it back to what opened it', async () => {
  await page.locator('#opener').focus();
  await page.keyboard.press('Enter');
  await page.waitForFunction(() => document.activeElement?.id === 'name');
  assert.equal(await page.locator('#name').inputValue(), 'Ada');
  const visited = new Set<string | undefined>();
  for (let press = 0; press < 12; press += 1) {
    await page.keyboard.press('Tab');
    assert.ok(await page.evaluate(() => document.activeElement?.closest('#customerModal') !== null));
    visited.add(await focused());
  }
  assert.ok(visited.has('name') && visited.has('find'));
  await page.keyboard.press('Escape');
  assert.equal(await isOpen('customerModal'), false, 'nothing was changed, so nothing is asked');
  assert.equal(await focused(), 'opener');
});

test('when what opened a dialog has gone, the keyboard goes on beside its place', async () => {
  await page.evaluate(() => {
    const list = `<button id="above">Above</button>
      <section><button id="first">First customer</button><button id="export">Export</button></section>`;
    document.querySelector('.screen')!.insertAdjacentHTML('beforeend', list);
    document.getElementById('first')!.onclick = () => (window as any).openModal('customerModal', 'Ada');
  });
  await page.locator('#first').press('Enter');
  await page.waitForFunction(() => document.activeElement?.id === 'name');
  await page.evaluate(() => document.getElementById('first')!.remove());
  await page.keyboard.press('Escape');
  assert.equal(await focused(), '', 'nothing takes keys that the user did not choose');
  await page.keyboard.press('Tab');
  assert.equal(await focused(), 'export');
});

test('a dialog that outlives the one from which it was opened gives the focus back to where both began', async () => {
  await page.locator('#opener').press('Enter');
  await page.locator('#name:focus').waitFor();
  await page.evaluate(async () => {
    const { openModal, closeModal } = window as any;
    await openModal('detailsModal');
    await closeModal('customerModal');
  });
  await page.keyboard.press('Escape');
  assert.deepEqual([await isOpen('detailsModal'), await focused()], [false, 'opener']);
});

test('changes are not lost: the question saves, drops or goes back to them', async () => {
  const edit = async (name: string) => {
    await page.evaluate(() => (window as any).openModal('customerModal', 'Ada'));
    await page.locator('#name').fill(name);
    await page.keyboard.press('Escape');
    await question.waitFor();
  };
  await edit('Grace');
  await page.getByRole('button', { name: 'Keep editing' }).click();
  assert.equal(await page.locator('#name').inputValue(), 'Grace');
  assert.equal(await focused(), 'name', 'the user goes on where the question interrupted');

  await page.mouse.click(5, 5);
  await question.waitFor();
  await page.keyboard.press('Escape');
  assert.ok(await isOpen('customerModal'), 'leaving the question decides nothing');

  await page.getByRole('button', { name: 'Cancel' }).click();
  await page.evaluate(() => {
    (window as any).refusal = 'This name is taken';
  });
  await question.getByRole('button', { name: 'Save', exact: true }).click();
  await page.getByRole('alert').filter({ hasText: 'This name is taken' }).waitFor();
  assert.ok(await isOpen('customerModal'), 'a refused save keeps the form and what was typed');
  assert.equal(await page.locator('#name').inputValue(), 'Grace');
  await page.evaluate(() => {
    (window as any).refusal = null;
  });
  await page.keyboard.press('Escape');
  await question.getByRole('button', { name: 'Save', exact: true }).click();
  await page.waitForFunction(() => !document.getElementById('customerModal')!.checkVisibility());
  assert.deepEqual(await saved(), ['Grace']);

  await edit('Nobody');
  await page.getByRole('button', { name: "Don't save" }).click();
  assert.deepEqual([await isOpen('customerModal'), await saved()], [false, []]);
});

test('a form with something missing or unreadable in it is not saved, whoever asks for that', async () => {
  await page.evaluate(() => (window as any).openModal('customerModal', 'Ada'));
  const save = async () => {
    await page.keyboard.press('Escape');
    await question.getByRole('button', { name: 'Save', exact: true }).click();
    await question.waitFor({ state: 'detached' });
  };
  await page.locator('#name').fill('');
  await save();
  assert.deepEqual([await saved(), await focused()], [[], 'name']);
  await page.locator('#name').fill('Ada');
  await page.locator('#limit').fill('12 apples');
  await save();
  assert.deepEqual([await saved(), await focused()], [[], 'limit']);
  await page.locator('#limit').fill('12');
  await save();
  assert.deepEqual(await saved(), ['Ada']);
});

test('searching inside a form, and what a program fills in, is no change', async () => {
  await page.evaluate(() => (window as any).openModal('customerModal', 'Ada'));
  await page.locator('#find').fill('anything');
  assert.equal(await page.evaluate(() => (window as any).closeModal('customerModal')), true);
});

test('a form that is being saved is neither saved again nor asked about', async () => {
  await page.evaluate(() => {
    const page = window as any;
    page.saving = new Promise((resolve) => {
      page.finishSaving = resolve;
    });
    return page.openModal('customerModal', 'Ada');
  });
  await page.locator('#name').fill('Edsger');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Escape');
  assert.equal(await question.count(), 0, 'nothing is asked about what is being saved');
  await page.evaluate(() => (window as any).finishSaving());
  await page.waitForFunction(() => !document.getElementById('customerModal')!.checkVisibility());
  assert.deepEqual(await saved(), ['Edsger']);
});

test('whoever has waited long enough for an answer gets the form back, and saves the same again', async () => {
  const keys: string[] = [];
  await page.route('**/api/orders', (route) => {
    keys.push(route.request().postDataJSON().request_key);
    if (keys.length > 1) return route.fulfill({ json: {} });
  });
  await page.evaluate(() => (window as any).openModal('orderModal'));
  await page.locator('#goods').fill('Flour');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Stop waiting' }).click();
  await page.getByText('No answer came. Saving again is safe.').waitFor();
  assert.equal(await page.locator('#goods').inputValue(), 'Flour');
  await page.locator('#goods').press('Enter');
  await page.locator('#orderModal').waitFor({ state: 'hidden' });
  assert.deepEqual([keys.length, keys[1]], [2, keys[0]]);
});

test('what is typed before a form is filled is not overwritten: it follows once the form takes it', async () => {
  await page.evaluate(() => {
    const page = window as any;
    page.opening = new Promise((resolve) => {
      page.finishOpening = resolve;
    });
    page.opened = page.openModal('customerModal', 'Ada');
    document.getElementById('name')!.focus();
  });
  await page.keyboard.type(' Lovelace');
  await page.keyboard.press('Tab');
  assert.equal(await page.locator('#name').inputValue(), '');
  await page.evaluate(() => (window as any).finishOpening());
  assert.equal(await page.evaluate(() => (window as any).opened), true);
  await page.keyboard.type('!');
  assert.equal(await page.locator('#name').inputValue(), 'Ada Lovelace!');
});

test('a form that is opened for another record before it is filled shows that one, whatever became of the first', async () => {
  for (const end of ['resolve', 'reject'] as const) {
    const openings = await page.evaluate(async (end) => {
      const page = window as any;
      const [first, second] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
      page.opening = first.promise;
      const isFirstOpen = page.openModal('customerModal', 'Ada');
      await new Promise((resolve) => setTimeout(resolve));
      await page.closeModal('customerModal');
      page.opening = second.promise;
      const isSecondOpen = page.openModal('customerModal', 'Grace');
      second.resolve();
      await new Promise((resolve) => setTimeout(resolve));
      first[end]();
      return [await isFirstOpen, await isSecondOpen, document.querySelector<HTMLInputElement>('#name')!.value];
    }, end);
    assert.deepEqual(openings, [false, true, 'Grace']);
    assert.ok(await isOpen('customerModal'));
  }
});

test('a form that is still being filled takes no keys from a question above it', async () => {
  await page.evaluate(() => {
    const page = window as any;
    page.opening = new Promise((resolve) => {
      page.finishOpening = resolve;
    });
    page.opened = page.openModal('customerModal', 'Ada');
  });
  await page.locator('#customerModal').waitFor();
  await page.evaluate(() => {
    (window as any).answer = (window as any).appPrompt('Which one?');
  });
  await page.locator('#appPromptInput:focus').waitFor();
  await page.keyboard.type('The second');
  await page.keyboard.press('Enter');
  assert.equal(await page.evaluate(() => (window as any).answer), 'The second');
  await page.evaluate(() => (window as any).finishOpening());
  assert.equal(await page.evaluate(() => (window as any).opened), true);
  assert.equal(await page.locator('#name').inputValue(), 'Ada');
});

test('dialogs lie on each other, and only the top one takes keys and clicks', async () => {
  await page.evaluate(async () => {
    const page = window as any;
    await page.openModal('customerModal', 'Ada');
    await page.openModal('detailsModal');
    page.answer = page.confirmDialog({ title: 'Delete?', message: 'Really?', confirmText: 'Delete', danger: true });
  });
  const open = async () => [await isOpen('customerModal'), await isOpen('detailsModal'), await isOpen('confirmModal')];
  assert.deepEqual(await open(), [true, true, true]);
  await assert.rejects(page.locator('#name').click({ timeout: 200 }), 'the form below takes no click');
  await page.keyboard.press('Enter');
  assert.equal(await page.evaluate(() => (window as any).answer), false, 'Enter deletes nothing by itself');
  await page.evaluate(() => {
    (window as any).answer = (window as any).confirmDialog({ title: 'Sign out', message: 'Are you sure?' });
  });
  await page.keyboard.press('Enter');
  assert.equal(await page.evaluate(() => (window as any).answer), true);
  await page.keyboard.press('Escape');
  assert.deepEqual(await open(), [true, false, false]);
  await page.locator('#name').click();
});

test('only a click that began and ended beside the box closes a dialog', async () => {
  await page.evaluate(() => (window as any).openModal('detailsModal'));
  const box = (await page.locator('#detailsModal .modal-content').boundingBox())!;
  await page.mouse.move(box.x + box.width - 4, box.y + box.height - 4);
  await page.mouse.down();
  await page.mouse.move(box.x + box.width + 80, box.y + box.height + 80);
  await page.mouse.up();
  assert.ok(await isOpen('detailsModal'));
  await page.mouse.click(box.x + box.width + 80, box.y + box.height + 80);
  assert.equal(await isOpen('detailsModal'), false);
  await page.locator('#opener').dblclick();
  assert.ok(await isOpen('customerModal'), 'the second click fell beside the box that the first one had opened');
});

test('a maximized dialog opens at its own size the next time, with one control', async () => {
  const control = page.locator('#detailsModal .modal-maximize-btn');
  await page.evaluate(() => (window as any).openModal('detailsModal'));
  await control.click();
  assert.equal(await control.getAttribute('title'), 'Restore');
  await page.keyboard.press('Escape');
  await page.evaluate(() => (window as any).openModal('detailsModal'));
  assert.deepEqual([await control.count(), await control.getAttribute('title')], [1, 'Expand']);
});

test('prompts tell an empty answer from a cancelled one, and show markup as it was typed', async () => {
  const ask = (name: string) =>
    page.evaluate((prompt) => {
      const page = window as any;
      page.answer = page[prompt]('A & B <i>"?"</i>', 'old name', { title: '<b>Name</b>' });
    }, name);
  const answer = () => page.evaluate(() => (window as any).answer);
  await ask('appPrompt');
  assert.equal(await page.getByText('A & B <i>"?"</i>').count(), 1);
  await page.keyboard.press('Delete');
  await page.keyboard.press('Enter');
  assert.equal(await answer(), '', 'the whole default text was selected');
  await ask('promptUser');
  await page.keyboard.press('Escape');
  assert.equal(await answer(), null);
});

test('"Don\'t ask me again" counts only together with OK', async () => {
  const ask = () =>
    page.evaluate(() => {
      const page = window as any;
      page.answer = page.confirmWithOptOut('Deactivate A & B?', 'skipConfirm_test');
    });
  const answer = () => page.evaluate(() => (window as any).answer);
  await ask();
  await page.getByLabel("Don't ask me again").check();
  await page.getByRole('button', { name: 'Cancel' }).click();
  assert.equal(await answer(), false);
  await ask();
  await page.getByLabel("Don't ask me again").check();
  await page.getByRole('button', { name: 'OK' }).click();
  assert.equal(await answer(), true);
  await ask();
  assert.equal(await answer(), true);
  assert.equal(await page.locator('#optOutConfirmModal').count(), 0);
});

test('a refusal stands in its dialog, and a complaint goes once its field is filled, however that happens', async () => {
  const complaint = () => page.locator('#name').evaluate((name: HTMLInputElement) => name.validationMessage);
  await page.evaluate(() => (window as any).openModal('customerModal', 'Nobody'));
  await page.keyboard.press('Enter');
  await page.waitForFunction(() => document.querySelector<HTMLInputElement>('#name')!.validationMessage !== '');
  assert.equal(await complaint(), 'Nobody is no customer');
  await page.evaluate(() => {
    document.querySelector<HTMLInputElement>('#name')!.value = 'Ada';
    Object.assign(window, { refusal: 'The books say no' });
  });
  await page.locator('#limit').focus();
  assert.equal(await complaint(), '');
  await page.keyboard.press('Enter');
  await page.locator('#customerModal').getByRole('alert').getByText('The books say no').waitFor();
  await page.evaluate(() => (window as any).closeModal('customerModal'));
  assert.equal(await page.getByText('The books say no').count(), 0);
});
