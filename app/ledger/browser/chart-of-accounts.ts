// The chart of accounts: every account of the open company with its balance, and the way into its register.
import { draw, html } from '../../frame/browser/draw.ts';
import { accountList } from '../../frame/browser/lists.ts';
import { publishedFunction } from '../../frame/browser/publish.ts';
import { mountView, registerView } from '../../frame/browser/view.ts';
import { chartTable } from './account-tree.ts';

mountView('accounts', {
  body: html`<div id="accountTreeContainer" @click=${openPressedRegister}></div>`,
});
registerView('accounts', {
  onShow: async () => {
    draw(document.getElementById('accountTreeContainer')!, chartTable(await accountList.reload()));
  },
});

function openPressedRegister({ target }: Event): void {
  const row = (target as Element).closest<HTMLElement>('[data-account-id]');
  if (row) publishedFunction('openAccountRegister')?.(Number(row.dataset.accountId), row.dataset.accountName);
}
