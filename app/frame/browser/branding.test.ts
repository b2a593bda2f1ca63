/*
 * Checks the two ways in which a page takes on the installation's brand, each in a real page with
 * a routed answer for the branding request. The first test calls `loadBranding`, which also
 * renames the maker's word in texts and attributes; the second loads `brand.ts`, which fills
 * marked elements by itself once the document is read.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openComponent } from '../../../tools/testing/component.ts';

const brand = {
  app: { name: 'Ledgerline', nameShort: 'Ledger', nameTechnical: 'ledgerline', tagline: 'Books' },
  company: { name: 'Ledgerline Ltd', website: 'https://ledgerline.example', supportEmail: 'help@ledgerline.example' },
  visuals: { logo: '/l.svg', logoLight: '', favicon: '' },
  features: { relayService: '' },
  legal: {},
  social: {},
  whiteLabel: { showPoweredBy: true, poweredByText: 'Made with Ledgerline', partnerName: '' },
};

test("the page takes on the installation's brand, and other products keep their names", async () => {
  const page = await openComponent(`
    import { loadBranding } from './app/frame/browser/branding.ts';
    window.loadBranding = loadBranding;
  `);
  const asked: string[] = [];
  await page.route('/api/branding**', (route) => {
    asked.push(new URL(route.request().url()).search);
    return route.fulfill({ json: brand });
  });
  await page.evaluate(async () => {
    // The ampersand shows that the stored name is encoded: unencoded, it would end the parameter
    // after 'a'.
    localStorage.setItem('demoBrand', 'a&b');
    document.body.innerHTML = `
      <h1 id="loginTitle">Corvanta Pro</h1>
      <p>Velmora keeps your books. Velmora Platform, Velmora Core AI and Velmorados are others.</p>
      <textarea>Velmora</textarea><input placeholder="Ask Velmora" name="Velmora">`;
    await (window as any).loadBranding();
  });
  assert.deepEqual(asked, ['?brand=a%26b']);
  assert.equal(await page.title(), 'Ledgerline - Books');
  // The heading changes through its id, as it doesn't contain the word that the text replacement
  // looks for.
  assert.equal(await page.locator('h1').innerText(), 'Ledgerline');
  assert.equal(
    await page.locator('p').innerText(),
    'Ledgerline keeps your books. Velmora Platform, Velmora Core AI and Velmorados are others.',
  );
  // What stands in a textarea is left alone, and of the input's attributes the placeholder is
  // renamed but `name` is not.
  assert.equal(await page.locator('textarea').inputValue(), 'Velmora');
  assert.equal(
    await page
      .locator('input')
      .evaluate((input) => `${input.getAttribute('placeholder')} ${input.getAttribute('name')}`),
    'Ask Ledgerline Velmora',
  );
});

test('pages for customers show the brand, link it, and leave the line out where a partner wants that', async () => {
  const page = await openComponent(`
    import './app/frame/browser/brand.ts';
  `);
  const draw = async (whiteLabel: object) => {
    // Here the brand comes wrapped in `branding`, in the first test bare; `readBrand` takes both.
    // On the second call the newer route answers, as Playwright tries the latest first.
    await page.route('/api/branding', (route) => route.fulfill({ json: { branding: { ...brand, whiteLabel } } }));
    await page.route('/component', (route) =>
      route.fulfill({
        contentType: 'text/html',
        body: `<title>{BRAND} portal</title><b data-brand-name>Corvanta Pro</b><p data-brand-powered-by>Powered by Corvanta Pro</p>
          <script type="module" src="/component.js"></script>`,
      }),
    );
    await page.goto('/component');
    // The script sets this after its changes to the page, and each `goto` starts with a new
    // window, so an earlier round can't satisfy the wait.
    await page.waitForFunction(() => 'APP_BRANDING' in window);
  };
  await draw(brand.whiteLabel);
  assert.deepEqual([await page.title(), await page.locator('b').innerText()], ['Ledgerline portal', 'Ledgerline']);
  // The name begins at index 10 of this text, so 'Made with ' stays plain and the rest becomes the
  // link checked next.
  assert.equal(await page.locator('p').innerText(), 'Made with Ledgerline');
  assert.equal(await page.getByRole('link', { name: 'Ledgerline' }).getAttribute('href'), 'https://ledgerline.example');
  await draw({ showPoweredBy: false, poweredByText: '', partnerName: 'Partner' });
  assert.equal(await page.locator('p').isVisible(), false);
});
