// The administration of the whole installation, for its primary administrator: a view of tabs.
import { allCompaniesTemplate, loadAllCompanies } from '../../admin/browser/people/all-companies.ts';
import { allUsersTemplate, loadAllUsers } from '../../admin/browser/people/all-users.ts';
import { notePlace, type Place } from '../../frame/browser/address.ts';
import { addStyles, html } from '../../frame/browser/draw.ts';
import { mountView, registerView } from '../../frame/browser/view.ts';
import { backupsTemplate, showBackups } from './backups.ts';
import { loadNetworkAccessInfo, networkTemplate } from './network-access.ts';
import styles from './system-admin.css' with { type: 'text' };

export { loadAllCompanies, toggleCompanyStatus } from '../../admin/browser/people/all-companies.ts';
export {
  deleteUserPermanently,
  loadAllUsers,
  resetUserPassword,
  toggleUserStatus,
} from '../../admin/browser/people/all-users.ts';
export {
  createManualBackup,
  loadBackupSchedulerStatus,
  loadBackupSettings,
  loadBackups,
  saveBackupSettings,
} from './backups.ts';
export { enableNetworkAccess, loadNetworkAccessInfo } from './network-access.ts';

addStyles(styles);

/**
 * A key is the name of the tab in the address, in the ids of its button and panel, and for
 * `switchAdminTab`. `body` is called once, when the view is mounted; `show` runs each time the tab
 * is opened and loads its data.
 */
const tabs = {
  allusers: { title: 'Users', body: allUsersTemplate, show: loadAllUsers },
  allcompanies: { title: 'Companies', body: allCompaniesTemplate, show: loadAllCompanies },
  backuprestore: { title: 'Backup and restore', body: backupsTemplate, show: showBackups },
  networkaccess: { title: 'Network access', body: networkTemplate, show: loadNetworkAccessInfo },
};

type TabName = keyof typeof tabs;

const isTab = (name: string | undefined): name is TabName => name !== undefined && name in tabs;
const names = Object.keys(tabs) as TabName[];
/**
 * The tab opened last, at first the one that stands first in `tabs`. It comes back when the view
 * is shown without naming a tab.
 */
let shown = names[0]!;

/**
 * All panels are drawn at once, and hidden. So the elements that a `show` function fills exist
 * before it runs, and what was drawn stays while another tab is open.
 */
const section = mountView('systemadmin', {
  tabs: names.map(
    (name) => html`<button type="button" class="tab tab-button" role="tab" id="tab-${name}" aria-selected="false"
      aria-controls="admin-${name}-tab" @click=${() => switchAdminTab(name)}>${tabs[name].title}</button>`,
  ),
  body: names.map(
    (name) => html`<div class="stack admin-tab-content hidden" role="tabpanel" id="admin-${name}-tab"
      aria-labelledby="tab-${name}">${tabs[name].body()}</div>`,
  ),
});

// A tab that was asked for goes before the one in the address, and unknown names are passed over:
// "nosuch" with "allusers" in the address opens the users. If neither is known, the tab shown last
// is opened.
registerView('systemadmin', {
  /** `showContent('systemadmin', 'backuprestore')` opens that tab. */
  onShow: (tab?: string, place?: Place) => switchAdminTab([tab, place?.tab].find(isTab) ?? shown),
});

export async function switchAdminTab(name: string): Promise<void> {
  // An unknown name leaves the present tab and the address as they are.
  if (!isTab(name)) return console.warn('No such tab:', name);
  // Set before the loading, so the choice is remembered even if `show` fails.
  shown = name;
  for (const panel of section.querySelectorAll('.admin-tab-content'))
    panel.classList.toggle('hidden', panel.id !== `admin-${name}-tab`);
  for (const tab of section.querySelectorAll('.tab-button')) {
    // The class is for the look and `ariaSelected` for screen readers, so both have to change
    // together.
    const isShown = tab.id === `tab-${name}`;
    tab.classList.toggle('active', isShown);
    tab.ariaSelected = String(isShown);
  }
  notePlace('systemadmin', { tab: name });
  // Comes last, when the panel is already visible. Callers who await this know that the data is
  // loaded, and a failure of `show` reaches them.
  await tabs[name].show();
}
