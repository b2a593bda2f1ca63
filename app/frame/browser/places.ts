// What an area leaves open for one that comes after it, which it can't import. The place says by its type what belongs there;
// the later area fills it with `fills` of its entry.
import type { Content } from './draw.ts';

export interface PlaceFor<What> {
  /** Missing where no area fills the place: then the screen offers nothing there. */
  content?: What;
}

/** `export const memorizeTrip = placeFor<(trip: Trip) => unknown>();` in the `places.ts` of the area that has the screen. */
export const placeFor = <What>(): PlaceFor<What> => ({});

/** `fills: [fill(memorizeTrip, async (trip) => (await import('./memorizing.ts')).memorizeTrip(trip))]` */
export const fill =
  <What>(place: PlaceFor<What>, content: What): (() => void) =>
  () => {
    place.content = content;
  };

/** The ways to write to support, and what came back. */
export const helpDesk = placeFor<{
  reportProblem(): unknown;
  requestFeature(): unknown;
  askQuestion(): unknown;
  giveFeedback(): unknown;
  showTickets(): unknown;
  joinCommunity(): unknown;
  askCommunity(): unknown;
}>();

/** The ways to the assistant: in the header, and in the head of each form, which covers that. */
export const assistantTools = placeFor<{ inHeader: Content; inForm: Content }>();

/** What visitors of the hosted demo need. Everywhere else it does nothing. */
export const demoVisit = placeFor<{
  /** Visitors have an account of their own, but don't know its password. */
  isOn(): boolean;
  /** Opens the company that the way into the demo has named; true when it did. */
  openCompany(): Promise<boolean>;
  /** Called with the form for signing in on screen. */
  fillSignIn(): unknown;
  /** True when the server has refused something for the demo's sake, and the visitor was told so. */
  explainRefusal(answer: unknown): boolean;
}>();

/** Greets whoever begins with the program. True when it did: then nobody is asked anything else at this start. */
export const greet = placeFor<() => Promise<boolean>>();

/** A client whose books stay on another computer. */
export interface ConnectedClient {
  /** Of the connection. */
  id: number;
  /** The client's company there. */
  company_id: number;
  company_name: string;
  client_tailscale_ip: string | null;
  relay_connection_id: string | null;
  /** For whose people it was connected. */
  own_company_id: number;
  access_level: string;
  is_active: boolean;
  connected_at: string | null;
}

/** The books of clients elsewhere. */
export const clientBooks = placeFor<{
  /** Those that the user may open, and whether these are all that they may open. */
  read(): Promise<{ clients: ConnectedClient[]; clientOnlyStaff: boolean }>;
  open(client: ConnectedClient): Promise<unknown>;
  /** Back home at once, and why. */
  leave(reason?: string): unknown;
}>();

/** What users keep for themselves of how the program opens. */
export interface HomeSettings {
  home_screen: string | null;
  /** When they chose a screen, or would rather not. */
  home_prompt_dismissed_at: string | null;
  hide_ez_switch: boolean;
}

/** Asks who has never been asked with which screen to begin. It resolves once the question is on screen, or isn't needed. */
export const chooseHomeScreen = placeFor<(settings: HomeSettings) => Promise<void>>();

/** What the form for a new company tells below its name. */
export const aboutNewCompanies = placeFor<() => Content>();

/** What people call the type of a fund, where companies are the funds of governments. */
export const fundTypeLabel = placeFor<(type: string) => string>();
