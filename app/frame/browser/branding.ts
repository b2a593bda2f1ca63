// The brand of the installation and the places in the page that show it. Until the server has answered, the page
// shows the product's own brand.
import { type PublicBranding, productBranding } from '../common/branding.ts';
import { originalFetch } from './request.ts';
import { readStored } from './storage.ts';

let current: PublicBranding = productBranding;
let version = '';
let supportService: string | null = null;
const brandListeners = new Set<() => void>();
const versionAsked = Promise.withResolvers<void>();

export function branding(): PublicBranding {
  return current;
}

export function appVersion(): string {
  return version;
}

/** Where problem reports go, or null where there is no such service. */
export function supportServiceUrl(): string | null {
  return supportService;
}

/** For screens that may be on their way before the server has told of its support service. */
export const supportServiceIsKnown = (): Promise<void> => versionAsked.promise;

/** Hears when the server has named the brand. Answers a function that ends the listening. */
export function onBrandLoaded(listener: () => void): () => void {
  brandListeners.add(listener);
  return () => brandListeners.delete(listener);
}

export async function loadBranding(): Promise<void> {
  const demoBrand = readStored('demoBrand');
  try {
    const answer = await readOpenly(`/api/branding${demoBrand ? `?brand=${encodeURIComponent(demoBrand)}` : ''}`);
    if (!answer) return;
    current = answer;
  } catch {
    console.log('Using default branding');
    return;
  }
  console.log('✓ Branding loaded:', current.app.name);
  document.title = `${current.app.name} - ${current.app.tagline}`;
  applyBrandingToUI();
  for (const listener of brandListeners) listener();
}

export async function fetchAppVersion(): Promise<void> {
  try {
    const answer = await readOpenly('/api/version');
    if (!answer) return;
    version = answer.version ?? version;
    supportService = answer.supportService ?? null;
  } catch {
    console.log('Using default version:', version);
    return;
  } finally {
    versionAsked.resolve();
  }
  console.log('App version:', version);
  for (const display of document.querySelectorAll('.app-version-display')) display.textContent = `v${version}`;
  setText('currentVersionText', version);
}

/** Brand and version belong to no books: they are read without a session, and no opening of a company drops them. */
async function readOpenly(address: string): Promise<any> {
  const answer = await originalFetch(address);
  return answer.ok ? answer.json() : null;
}

/** Screens that are drawn later read `branding()` instead. */
export function applyBrandingToUI(): void {
  const { app, visuals } = current;
  setText('loginTitle', app.name);
  setText('loginSubtitle', app.tagline);
  setText('registerSubtitle', `Register for ${app.nameShort}`);
  setText('headerLogoText', app.name);
  setText('pwaInstallTitle', `Install ${app.name}`);
  setText('iosInstallTitle', `Install ${app.name}`);
  setText('bugReportLabel', `Help improve ${app.name}`);
  setPicture('#headerLogoImg', visuals.logoLight, app.name);
  if (visuals.logo) setPicture('.login-logo img', visuals.logo, app.name);
  if (visuals.favicon) setAttributes('link[rel="icon"], link[rel="shortcut icon"]', 'href', visuals.favicon);
  setAttributes('meta[name="application-name"], meta[name="apple-mobile-web-app-title"]', 'content', app.name);
  applyBrandNameToText(document.body);
}

const makersWord = 'Velmora';
/** The maker's other products keep their names under every brand. */
const makersBrand = /\bVelmora\b(?! Platform| Core AI| AI is thinking)/g;
const namedAttributes = ['title', 'placeholder', 'alt'];

/** Replaces the maker's brand word in texts that were written with it by the name of the running brand. */
export function applyBrandNameToText(root: Element | null): void {
  const { name } = current.app;
  if (!root || !name || /velmora/i.test(name)) return;
  const rename = (text: string) => text.replace(makersBrand, () => name);
  for (const text of textsNaming(root)) text.data = rename(text.data);
  for (const attribute of namedAttributes)
    for (const element of root.querySelectorAll(`[${attribute}*="${makersWord}"]`))
      element.setAttribute(attribute, rename(element.getAttribute(attribute)!));
}

function textsNaming(root: Element): Text[] {
  const texts: Text[] = [];
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) {
    const text = walker.currentNode as Text;
    if (text.data.includes(makersWord) && !text.parentElement?.matches('script, style, textarea')) texts.push(text);
  }
  return texts;
}

function setText(id: string, text: string): void {
  const element = document.getElementById(id);
  if (element) element.textContent = text;
}

function setPicture(selector: string, source: string, description: string): void {
  for (const picture of document.querySelectorAll<HTMLImageElement>(selector)) {
    if (source) picture.src = source;
    picture.alt = description;
  }
}

function setAttributes(selector: string, name: string, value: string): void {
  for (const element of document.querySelectorAll(selector)) element.setAttribute(name, value);
}
