// Moving between views from links and menus, in this window or in another one, and by the page's address.
import { leaveClientPlace, type Place, placeOfAddress, viewAddress, viewOfAddress } from '../address.ts';
import { findView } from '../entries.ts';
import { showNotice } from '../notice.ts';
import { publishedFunction } from '../publish.ts';
import { currentView, showContent } from '../view.ts';
import { markShownView } from './nav-links.ts';

/** The statements that a new window can open with, by the functions that build them. */
const statements: Record<string, string> = {
  generateIncomeStatement: 'income',
  generateBalanceSheet: 'balance',
  generateCashFlowStatement: 'cashflow',
};

/**
 * Shows a view, in a new window when Ctrl, Command or the middle button was used, and then runs a page function.
 * Always false, so that a link can return it.
 */
export function navigateView(event: MouseEvent | null, viewId: string, extraAction?: string): false {
  event?.preventDefault();
  if (event && (event.ctrlKey || event.metaKey || event.button === 1)) {
    const report = extraAction && statements[extraAction];
    window.open(wholeAddress(viewId, report ? { report } : {}), '_blank');
    return false;
  }
  const link = event?.currentTarget;
  if (link instanceof Element && link.matches('.sidebar-item')) setSidebarActive(link);
  void showContent(viewId).then(() => {
    // A view that could not be loaded leaves the one before on screen.
    markShownView();
    if (extraAction) publishedFunction(extraAction)?.();
  });
  return false;
}

export function openCurrentViewInNewWindow(): void {
  const address = wholeAddress(currentView() ?? 'dashboard', placeOfAddress());
  const width = Math.floor(screen.width * 0.8);
  const height = Math.floor(screen.height * 0.8);
  const left = Math.floor((screen.width - width) / 2);
  const top = Math.floor((screen.height - height) / 2);
  const features = `width=${width},height=${height},left=${left},top=${top},resizable=yes,scrollbars=yes`;
  const opened = window.open(address, '_blank', `${features},toolbar=no,menubar=no,location=no,status=no`);
  if (opened) {
    opened.focus();
    showNotice('Opened in new window', 'success');
    return;
  }
  window.open(address, '_blank');
  showNotice('Opened in new tab (popup blocked)', 'info');
}

/** Opens the view that the page's address names, at its place there, and the statement. False when it names none. */
export async function checkUrlViewParameter(): Promise<boolean> {
  const view = viewOfAddress();
  if (!view || !findView(view)) return false;
  if (leaveClientPlace())
    showNotice("You are back in your own books. Choose the client again to go on in the client's.");
  const place = placeOfAddress();
  await showContent(view, undefined, place);
  const [statement] =
    Object.entries(statements).find(([, value]) => view === 'reports' && value === place?.report) ?? [];
  if (statement) void publishedFunction(statement)?.();
  return true;
}

export function setActiveNav(element: Element): void {
  markOnly('.nav-item', element);
}

export function setSidebarActive(element: Element): void {
  markOnly('.sidebar-item', element);
}

/** Opens or closes the sidebar where the window is too narrow to show it beside the content. */
export function toggleMobileNav(): void {
  const isOpen = document.querySelector('.sidebar')?.classList.toggle('mobile-open') ?? false;
  document.querySelector('.mobile-nav-overlay')?.classList.toggle('active', isOpen);
  document.body.style.overflow = isOpen ? 'hidden' : '';
  if (isOpen) document.addEventListener('keydown', closeMobileNavByKey);
}

export function closeMobileNav(): void {
  document.querySelector('.sidebar')?.classList.remove('mobile-open');
  document.querySelector('.mobile-nav-overlay')?.classList.remove('active');
  document.body.style.overflow = '';
  document.removeEventListener('keydown', closeMobileNavByKey);
}

function closeMobileNavByKey({ key }: KeyboardEvent): void {
  if (key === 'Escape') closeMobileNav();
}

function wholeAddress(view: string, place?: Place): string {
  return `${location.origin}${location.pathname}${viewAddress(view, place)}`;
}

function markOnly(selector: string, marked: Element): void {
  for (const element of document.querySelectorAll(selector)) element.classList.toggle('active', element === marked);
  marked.classList.add('active');
}
