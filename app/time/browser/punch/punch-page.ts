// What the kiosk and the employee's own page share: the way from the PIN to the confirmed punch. Nobody is signed in here.
import './punch-page.css';
import { draw, drawInto, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { askFor } from '../../../frame/browser/latest.ts';
import { RequestError } from '../../../frame/browser/request-error.ts';
import { followTheme, sentenceOf } from '../../../frame/browser/small-page.ts';
import type { OpenPunch, PinProof, PunchRules } from '../../common/time-clock.ts';
import type { ProjectChoice } from '../../common/time-entries.ts';
import { formatTime, showElapsed } from '../elapsed.ts';
import { Capture, type CaptureIds, captureFields, findLastPosition } from './capture.ts';
import { type PunchKind, PunchSender } from './punch-sender.ts';

/** What differs between the two pages. */
export interface PunchPlace {
  /**
   * Ids that the flow gives to its screens and later looks up again. They have to be unique in the
   * page.
   */
  ids: {
    pin: string;
    capture: string;
    punchout: string;
    confirm: string;
    dots: string;
    pinError: string;
    elapsed: string;
  };
  /** Said in titles, where several people use the device. */
  isShared: boolean;
  /**
   * A rejection keeps the person at the PIN; its wording decides in refusePin what happens next.
   */
  checkPin(pin: string): Promise<PinProof>;
  readProjects(): Promise<readonly ProjectChoice[]>;
  /**
   * Asked for the running time at clock-out and also handed to the PunchSender. It is passed on
   * without its object, so it must not use `this`.
   */
  readOpenPunch(): Promise<OpenPunch | null>;
  punch(kind: PunchKind, body: object): Promise<unknown>;
  /** Back to where everybody begins. */
  leave(): unknown;
  /** True when it has dealt with the failure itself. */
  handleFailure?(error: unknown): boolean;
  /**
   * How long the confirmation stays before leave is called, in milliseconds. Shared devices show
   * it as a countdown in whole seconds.
   */
  confirmedMs: number;
}

/**
 * The same object goes to captureFields, which draws the elements, and to Capture, which finds
 * them by these ids.
 */
const captureIds: CaptureIds = {
  photoRow: 'rowPhoto',
  positionRow: 'rowGeo',
  camera: 'cameraFrame',
  video: 'cameraVideo',
  countdown: 'captureCountdown',
  projectField: 'projectWrap',
  project: 'projectSelect',
};
/**
 * So many dots show even before the first digit. Longer PINs add dots, up to mostDigits.
 */
const leastDots = 4;
const mostDigits = 8;
const lockedMs = 2500;
const noticeMs = { error: 6000, success: 2000 };

/**
 * The cast hides a missing element from the type checker. Callers rely on drawPage having run
 * before.
 */
const byId = <Kind extends HTMLElement = HTMLElement>(id: string) => document.getElementById(id) as Kind;

/** Draws the page: a head with a clock, and the screens, of which one is shown. */
export function drawPage(head: TemplateResult, screens: TemplateResult): void {
  followTheme();
  draw(
    document.body,
    html`<header class="punch-header">${head}<time id="topClock"></time></header>
      <div id="secureNote"></div><main>${screens}</main><div id="toast" aria-live="assertive"></div>`,
  );
  const tick = () => {
    byId('topClock').textContent = formatTime(new Date());
  };
  // The interval first fires after a second, so the direct call below fills the clock at once.
  setInterval(tick, 1000);
  tick();
}

/**
 * Marks the one screen with this id and unmarks the others. An id that no screen has leaves the
 * page without a visible one.
 */
export function showScreen(id: string): void {
  for (const screen of document.querySelectorAll('.punch-screen')) screen.classList.toggle('active', screen.id === id);
}

let noticeTimer: ReturnType<typeof setTimeout> | undefined;

export function showToast(message: string, kind: 'error' | 'success' = 'error'): void {
  // Without this the timer of an earlier message would wipe the new one too soon: an error shown
  // at 0 s would clear one from 5 s after only a second.
  clearTimeout(noticeTimer);
  const place = byId('toast');
  draw(place, null);
  drawInto(place, html`<div class="message message-${kind}">${message}</div>`);
  noticeTimer = setTimeout(() => draw(place, null), noticeMs[kind]);
}

export class PunchFlow {
  private readonly place: PunchPlace;
  private firstName = '';
  private isClockedIn = false;
  /**
   * The PIN as typed so far. It changes through enterDigits only, which keeps the dots in step.
   */
  private digits = '';
  private isChecking = false;
  /** Rises with each person: what arrives for the one before is dropped. */
  private visit = askFor(this);
  /**
   * What the server returned for a correct PIN: the token that each punch must carry, and the
   * rules for this person. Null before that and after a reset.
   */
  private proof: PinProof | null = null;
  private capture: Capture | null = null;
  private sender: PunchSender;
  /**
   * Replaced once the running time is shown. The empty function lets reset call it without asking.
   */
  private stopElapsed = () => {};
  /**
   * The pending return to the start, after a confirmation or a locked PIN. Both share it, and
   * reset cancels it.
   */
  private leaving: ReturnType<typeof setTimeout> | undefined;
  private countdown: ReturnType<typeof setInterval> | undefined;

  constructor(place: PunchPlace) {
    this.place = place;
    this.sender = new PunchSender(place.readOpenPunch);
    // Listens for as long as the page lives, so one flow per page is enough. pressKey itself
    // checks whether the PIN screen is shown.
    document.addEventListener('keydown', (event) => this.pressKey(event));
  }

  /** Asks for the PIN of somebody who wants to clock in, or out. */
  begin(firstName: string, isClockedIn: boolean): void {
    // Must precede the two assignments: it ends whatever the previous person left running, and it
    // leaves name and direction alone.
    this.reset();
    this.firstName = firstName;
    this.isClockedIn = isClockedIn;
    byId('pinTitle').textContent = this.place.isShared ? `Hello, ${firstName}` : 'Your PIN';
    showScreen(this.place.ids.pin);
  }

  /** Forgets the person, with PIN, photo and position, and gives the camera back. */
  reset(): void {
    // From here on, isLatest is false for the visit that running requests have kept, so their late
    // answers change nothing on screen.
    this.visit = askFor(this);
    this.capture?.stop();
    this.capture = null;
    this.stopElapsed();
    clearTimeout(this.leaving);
    clearInterval(this.countdown);
    this.proof = null;
    this.isChecking = false;
    // Each visit gets its own sender, so nothing that one keeps about a punch can reach the next
    // person.
    this.sender = new PunchSender(this.place.readOpenPunch);
    // Empties dots and error text, so reset works only once the screens are in the page.
    this.enterDigits('');
  }

  screens(): TemplateResult {
    const { ids } = this.place;
    // The same template stands on three screens. It calls leave at the click, which must bring the
    // flow back to a reset.
    const cancel = html`<button type="button" class="btn" @click=${() => this.place.leave()}>Cancel</button>`;
    const digit = (value: string) =>
      html`<button type="button" class="btn pin-btn" data-num=${value} @click=${() => this.pinDigit(value)}>${value}</button>`;
    return html`<section class="punch-screen" id=${ids.pin}>
        <h1 id="pinTitle"></h1>
        <p id=${ids.dots} class="dots" role="img"></p>
        <p id=${ids.pinError} class="field-error" role="alert"></p>
        <div class="pad">${[...'123456789'].map(digit)}
          <button type="button" class="btn btn-quiet" id="pinClear" @click=${() => this.enterDigits('')}>Clear</button>
          ${digit('0')}
          <button type="button" class="btn btn-quiet" id="pinBack" aria-label="Remove the last digit"
            @click=${() => this.enterDigits(this.digits.slice(0, -1))}>${icon('back')}</button></div>
        <div class="punch-buttons">${cancel}
          <button type="button" class="btn btn-primary" id="pinConfirm" @click=${() => this.verifyPin()}>Continue</button></div>
      </section>
      <section class="punch-screen" id=${ids.capture}>
        <h1 id="captureTitle"></h1>
        ${captureFields(captureIds)}
        <div class="punch-buttons">${cancel}
          <button type="button" class="btn btn-primary" id="confirmPunchIn" @click=${() => this.submitPunchIn()}>Clock In</button></div>
      </section>
      <section class="punch-screen" id=${ids.punchout}>
        <h1 id="punchoutTitle"></h1>
        <p class="elapsed" id=${ids.elapsed}></p>
        <label class="field"><span id="punchoutNotesLabel"></span>
          <textarea class="form-textarea" id="punchoutNotes" rows="3" placeholder="What did you work on?"></textarea></label>
        <div class="punch-buttons">${cancel}
          <button type="button" class="btn btn-primary" id="confirmPunchOut" @click=${() => this.submitPunchOut()}>Clock Out</button></div>
      </section>
      <section class="punch-screen" id=${ids.confirm} role="status">
        <p id="confirmCheck"></p><h1 id="confirmTitle"></h1><p id="confirmDetail"></p>
        <p class="text-muted" id="confirmCountdown"></p>
        <div class="punch-buttons"><button type="button" class="btn" @click=${() => this.place.leave()}>Done</button></div>
      </section>`;
  }

  private pinDigit(digit: string): void {
    // Further digits are ignored, neither shifting the earlier ones out nor raising a complaint.
    if (this.digits.length < mostDigits) this.enterDigits(this.digits + digit);
  }

  /**
   * Without a complaint the former error text disappears, so the next digit after a wrong PIN
   * clears the message.
   */
  private enterDigits(digits: string, complaint = ''): void {
    this.digits = digits;
    const dots = byId(this.place.ids.dots);
    dots.ariaLabel = `${digits.length} digits entered`;
    // One entry per dot, true where a digit was typed. Two digits give true, true, false, false;
    // six digits give six times true.
    const shown = Array.from({ length: Math.max(leastDots, digits.length) }, (_, index) => index < digits.length);
    draw(dots, html`${shown.map((isFilled) => html`<span class="dot pin-dot ${isFilled ? 'filled' : ''}"></span>`)}`);
    byId(this.place.ids.pinError).textContent = complaint;
  }

  /** Tablets with a keyboard, and computers. */
  private pressKey(event: KeyboardEvent): void {
    // The listener exists before the page is drawn, hence the `?.`. On other screens keys must
    // pass through, for instance into the notes.
    if (!byId(this.place.ids.pin)?.classList.contains('active')) return;
    // The anchors let through single digits only, so keys with names such as 'F1' do not count as
    // a digit.
    if (/^\d$/.test(event.key)) this.pinDigit(event.key);
    else if (event.key === 'Backspace') this.enterDigits(this.digits.slice(0, -1));
    else if (event.key === 'Enter') void this.verifyPin();
    else return;
    // Reached only for keys dealt with here. Otherwise Enter would also click the focused button,
    // for example a digit of the pad.
    event.preventDefault();
  }

  private async verifyPin(): Promise<void> {
    // Enter and the button may come in quick succession, and the disabled button does not stop the
    // key. This lets one check run at a time.
    if (this.isChecking) return;
    this.isChecking = true;
    // Kept before the wait, because reset puts another visit in its place.
    const { visit } = this;
    const button = byId<HTMLButtonElement>('pinConfirm');
    button.disabled = true;
    try {
      const proof = await visit.answer(this.place.checkPin(this.digits));
      // Nothing came back for this visit, so no screen may change. The finally block still runs.
      if (!proof) return;
      this.proof = proof;
      if (this.isClockedIn) this.goToPunchOut();
      else this.goToPunchIn(proof.settings);
    } catch (error) {
      this.refusePin(error);
    } finally {
      // If the person has changed, reset has already cleared the flag, and it may by now belong to
      // a check of the next person.
      if (visit.isLatest()) this.isChecking = false;
      button.disabled = false;
    }
  }

  private refusePin(error: unknown): void {
    if (this.place.handleFailure?.(error)) return;
    const sentence = sentenceOf(error);
    // The server's wording decides: a wrong PIN empties the digits for another try, a lock also
    // ends the visit, and anything else keeps the digits and shows a message. A sentence with both
    // words counts as a wrong PIN.
    if (/incorrect|invalid/i.test(sentence)) this.enterDigits('', sentence);
    else if (/locked/i.test(sentence)) {
      this.enterDigits('', sentence);
      // Leaves the sentence readable for two and a half seconds. Should somebody cancel earlier,
      // reset clears this timer and the next person is not thrown out.
      this.leaving = setTimeout(() => this.place.leave(), lockedMs);
    } else showToast(sentence);
  }

  private goToPunchIn(rules: PunchRules): void {
    const button = byId<HTMLButtonElement>('confirmPunchIn');
    byId('captureTitle').textContent = `Clocking In — ${this.firstName}`;
    showScreen(this.place.ids.capture);
    this.capture?.stop();
    const capture = new Capture(captureIds, rules, {
      readProjects: this.place.readProjects,
      // Runs each time a photo, position or project arrives, so the button opens only when the
      // rules are met. It reads `capture`, which is why start is called after the assignment and
      // not from within the constructor.
      onChange: () => {
        button.disabled = !capture.isComplete();
      },
    });
    this.capture = capture;
    // Reports a change at its end even when nothing is required, which sets the button for this
    // person whatever state it had before.
    capture.start();
  }

  private goToPunchOut(): void {
    const { visit } = this;
    const needsNotes = this.proof?.settings.require_notes_on_clockout;
    byId('punchoutTitle').textContent = `Clocking Out — ${this.firstName}`;
    byId('punchoutNotesLabel').textContent = needsNotes ? 'Notes' : 'Notes (optional)';
    byId<HTMLTextAreaElement>('punchoutNotes').value = '';
    const elapsed = byId(this.place.ids.elapsed);
    // Stands until the open punch has arrived, and stays if that fails: the failure is ignored,
    // since clocking out does not need the running time.
    elapsed.textContent = '—';
    showScreen(this.place.ids.punchout);
    this.place.readOpenPunch().then(
      (punch) => {
        // The check keeps a late answer from starting the counter for the next person. The stop
        // function is kept so that reset can end it.
        if (punch && visit.isLatest()) this.stopElapsed = showElapsed(elapsed, punch.elapsed_seconds);
      },
      () => {},
    );
  }

  private submitPunchIn(): Promise<void> {
    return this.submit('in', byId<HTMLButtonElement>('confirmPunchIn'), async () => this.capture!.read());
  }

  private submitPunchOut(): Promise<void> {
    // Read at the click, before the wait for the position, so later typing no longer counts. Blank
    // notes are sent as null.
    const notes = byId<HTMLTextAreaElement>('punchoutNotes').value.trim() || null;
    return this.submit('out', byId<HTMLButtonElement>('confirmPunchOut'), async () => ({
      notes,
      ...(await findLastPosition()),
    }));
  }

  private async submit(kind: PunchKind, button: HTMLButtonElement, readBody: () => Promise<object>): Promise<void> {
    // Both belong to the person who pressed the button. After a cancel, `this` holds those of
    // somebody else, while this punch still has to finish with its own.
    const { visit, sender } = this;
    const { textContent: text } = button;
    button.disabled = true;
    button.textContent = 'Submitting…';
    try {
      // The token is read before readBody is awaited, so a reset during the search for a position
      // cannot take it away. That search lasts about four seconds at most.
      const body = { pin_token: this.proof!.pin_token, ...(await readBody()) };
      // The punch is passed as a function: the request starts when the sender calls it, and the
      // body stays the same for each call.
      await sender.send(kind, () => this.place.punch(kind, body));
      if (visit.isLatest()) this.showConfirm(kind);
    } catch (error) {
      // Whoever has left gets no message; it would appear before the next person.
      if (visit.isLatest()) this.refusePunch(error);
    } finally {
      button.disabled = false;
      button.textContent = text;
    }
  }

  private refusePunch(error: unknown): void {
    if (this.place.handleFailure?.(error)) return;
    if (error instanceof RequestError && error.body?.code === 'PIN_NEEDED') {
      // The proof no longer holds, so the person enters the PIN again and a new photo and position
      // follow. The message is set after begin, because the reset in it would erase it.
      this.begin(this.firstName, this.isClockedIn);
      this.enterDigits('', error.message);
    } else showToast(sentenceOf(error));
  }

  private showConfirm(kind: PunchKind): void {
    // Gives the camera back as soon as the punch is done. It has to come before the timers below,
    // which it would otherwise cancel; the name survives it.
    this.reset();
    const isIn = kind === 'in';
    draw(byId('confirmCheck'), icon(isIn ? 'complete' : 'sign-out', 'icon-large'));
    const whose = this.place.isShared ? ` — ${this.firstName}` : '';
    byId('confirmTitle').textContent = `${isIn ? 'Clocked in' : 'Clocked out'}${whose}`;
    byId('confirmDetail').textContent = isIn ? 'Have a great shift!' : 'Thanks for your work today.';
    showScreen(this.place.ids.confirm);
    let seconds = Math.round(this.place.confirmedMs / 1000);
    const show = () => {
      byId('confirmCountdown').textContent = this.place.isShared ? String(seconds) : '';
    };
    show();
    // With 5000 ms the screen shows 5 at once, then one less each second, until the timer below
    // leaves. The reset that follows leave ends this interval.
    this.countdown = setInterval(() => {
      seconds -= 1;
      show();
    }, 1000);
    this.leaving = setTimeout(() => this.place.leave(), this.place.confirmedMs);
  }
}
