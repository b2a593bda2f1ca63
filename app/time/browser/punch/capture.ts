// What a punch may have to carry: a photo, the position and a project. Kiosks, personal links and the main page's dialog ask
// for them alike.
import { draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { type IconName, icon } from '../../../frame/browser/icons.ts';
import { readSecureAddress } from '../../../frame/browser/secure-address.ts';
import type { PunchRules } from '../../common/time-clock.ts';
import type { ProjectChoice } from '../../common/time-entries.ts';

/** The ids of the elements at one place where people clock in. */
export interface CaptureIds {
  photoRow: string;
  positionRow: string;
  camera: string;
  video: string;
  countdown: string;
  projectField: string;
  project: string;
}

/** As the punch routes take it. */
export interface Captured {
  photo: string | null;
  latitude: number | null;
  longitude: number | null;
  accuracy_meters: number | null;
  project_id: number | null;
}

interface CaptureOptions {
  readProjects(): Promise<readonly ProjectChoice[]>;
  /** Something has arrived or was chosen. */
  onChange(): void;
}

type RowState = 'pending' | 'ok' | 'error';

const photoSize = { width: 640, height: 480 };
const photoQuality = 0.7;
const countdownFrom = 3;
const positionPatienceMs = 10_000;
const positionAgeMs = 30_000;
/** Nobody is kept at work by a position. */
const lastPositionPatienceMs = 4_000;
const lastPositionAgeMs = 60_000;

export function captureFields(ids: CaptureIds): TemplateResult {
  return html`<div class="capture">
    <div class="camera" id=${ids.camera}>
      <span class="placeholder">Camera loading…</span>
      <video id=${ids.video} autoplay playsinline .muted=${true}></video>
      <strong id=${ids.countdown} aria-live="polite"></strong>
    </div>
    <p class="capture-row" id=${ids.photoRow} role="status"></p>
    <p class="capture-row" id=${ids.positionRow} role="status"></p>
    <label class="field" id=${ids.projectField}><span>Project</span>
      <select class="form-select" id=${ids.project}></select></label>
  </div>`;
}

/** One clock-in's photo, position and project. `stop` ends it and gives the camera back. */
export class Capture {
  private readonly ids: CaptureIds;
  private readonly rules: PunchRules;
  private readonly options: CaptureOptions;
  private photo: string | null = null;
  private position: GeolocationCoordinates | null = null;
  private needsProject: boolean;
  private stream: MediaStream | null = null;
  private isOver = false;

  constructor(ids: CaptureIds, rules: PunchRules, options: CaptureOptions) {
    this.ids = ids;
    this.rules = rules;
    this.options = options;
    this.needsProject = rules.require_project;
  }

  /** All three at once: none waits for another. */
  start(): void {
    const { require_photo: needsPhoto, require_geo: needsPosition } = this.rules;
    this.part('camera').classList.toggle('hidden', !needsPhoto);
    this.part('projectField').classList.toggle('hidden', !this.needsProject);
    this.part('project').onchange = () => this.options.onChange();
    if (needsPhoto) {
      this.showRow('photoRow', 'pending', `Capturing in ${countdownFrom}s…`);
      void this.takePhoto();
    } else this.showRow('photoRow', 'ok', 'Not required');
    if (needsPosition) {
      this.showRow('positionRow', 'pending', 'Locating…');
      void this.findPosition();
    } else this.showRow('positionRow', 'ok', 'Not required');
    if (this.needsProject) void this.offerProjects();
    this.options.onChange();
  }

  isComplete(): boolean {
    if (this.rules.require_photo && this.photo === null) return false;
    if (this.rules.require_geo && this.position === null) return false;
    return !this.needsProject || this.chosenProject() !== null;
  }

  read(): Captured {
    const { latitude = null, longitude = null, accuracy = null } = this.position ?? {};
    return {
      photo: this.photo,
      latitude,
      longitude,
      accuracy_meters: accuracy,
      project_id: this.needsProject ? this.chosenProject() : null,
    };
  }

  stop(): void {
    this.isOver = true;
    for (const track of this.stream?.getTracks() ?? []) track.stop();
    this.stream = null;
  }

  private async takePhoto(): Promise<void> {
    const video = this.part<HTMLVideoElement>('video');
    const placeholder = this.part('camera').querySelector('.placeholder')!;
    placeholder.classList.remove('hidden');
    try {
      const size = { width: { ideal: photoSize.width }, height: { ideal: photoSize.height } };
      if (!navigator.mediaDevices) throw new Error('this page is not secure');
      const stream = await navigator.mediaDevices.getUserMedia({
        video: { facingMode: 'user', ...size },
        audio: false,
      });
      this.stream = stream;
      // Whoever left meanwhile is not filmed.
      if (this.isOver) return this.stop();
      video.srcObject = stream;
      placeholder.classList.add('hidden');
    } catch (error) {
      this.showRow('photoRow', 'error', `Camera unavailable — ${(error as Error).message || 'permission denied'}`);
      return;
    }
    if (!(await this.countDown())) return;
    // The picture stands still, so that people see what was taken.
    video.pause();
    this.photo = pictureOf(video);
    this.showRow('photoRow', 'ok', 'Captured');
    this.options.onChange();
  }

  /** False when the person has left meanwhile. */
  private async countDown(): Promise<boolean> {
    const place = this.part('countdown');
    for (let seconds = countdownFrom; seconds > 0 && !this.isOver; seconds -= 1) {
      place.textContent = String(seconds);
      await new Promise((resolve) => setTimeout(resolve, 1000));
    }
    if (!this.isOver) place.textContent = '';
    return !this.isOver;
  }

  private async findPosition(): Promise<void> {
    try {
      const options = { enableHighAccuracy: true, timeout: positionPatienceMs, maximumAge: positionAgeMs };
      this.position = await askForPosition(options);
      this.showRow('positionRow', 'ok', `Captured (±${Math.round(this.position.accuracy)}m)`);
      this.options.onChange();
    } catch (error) {
      this.showRow('positionRow', 'error', (error as Error).message || 'Permission denied');
    }
  }

  /** Without the list nothing could be chosen: then the server decides whether the punch needs a project. */
  private async offerProjects(): Promise<void> {
    const select = this.part('project');
    draw(select, html`<option value="">Loading…</option>`);
    try {
      const projects = await this.options.readProjects();
      if (this.isOver) return;
      draw(
        select,
        html`<option value="">-- Select project --</option>${projects.map(
          ({ id, name, code }) => html`<option value=${id}>${code ? `[${code}] ` : nothing}${name}</option>`,
        )}`,
      );
    } catch {
      if (this.isOver) return;
      this.needsProject = false;
      this.part('projectField').classList.add('hidden');
    }
    this.options.onChange();
  }

  private chosenProject(): number | null {
    return Number(this.part<HTMLSelectElement>('project').value) || null;
  }

  private showRow(row: 'photoRow' | 'positionRow', state: RowState, text: string): void {
    // The next person may be clocking in at the same place already.
    if (this.isOver) return;
    const [sign, label]: [IconName, string] = row === 'photoRow' ? ['customer', 'Photo'] : ['place', 'Location'];
    const element = this.part(row);
    element.dataset.state = state;
    draw(element, html`${icon(sign)}<strong>${label}</strong><span>${text}</span>`);
  }

  private part<Kind extends HTMLElement = HTMLElement>(name: keyof CaptureIds): Kind {
    return document.getElementById(this.ids[name]) as Kind;
  }
}

/** Where somebody clocks out, when the device knows it at once. */
export async function findLastPosition(): Promise<Pick<Captured, 'latitude' | 'longitude'>> {
  const options = { enableHighAccuracy: false, timeout: lastPositionPatienceMs, maximumAge: lastPositionAgeMs };
  // The time-out of browsers begins only after somebody has answered their question.
  const patience = new Promise<null>((resolve) => setTimeout(resolve, lastPositionPatienceMs, null));
  const position = await Promise.race([askForPosition(options).catch(() => null), patience]);
  return { latitude: position?.latitude ?? null, longitude: position?.longitude ?? null };
}

/** Browsers give neither camera nor position to plain addresses. Says so, and leads to the one that has both. */
export async function showSecureAddress(place: HTMLElement): Promise<void> {
  if (window.isSecureContext) return;
  const address = await readSecureAddress();
  draw(
    place,
    html`<p class="message message-warning">Browsers give the camera and the location to secure pages only.
      ${address ? html`Please open <a href=${address}>${address}</a> and accept the warning once.` : 'This server has no secure address.'}</p>`,
  );
}

function askForPosition(options: PositionOptions): Promise<GeolocationCoordinates> {
  return new Promise((resolve, reject) => {
    if (!navigator.geolocation) reject(new Error('Not supported on this device'));
    else navigator.geolocation.getCurrentPosition(({ coords }) => resolve(coords), reject, options);
  });
}

/** The frame on screen as JPEG, mirrored as people see themselves. */
function pictureOf(video: HTMLVideoElement): string {
  const canvas = document.createElement('canvas');
  canvas.width = video.videoWidth || photoSize.width;
  canvas.height = video.videoHeight || photoSize.height;
  const context = canvas.getContext('2d')!;
  context.translate(canvas.width, 0);
  context.scale(-1, 1);
  context.drawImage(video, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL('image/jpeg', photoQuality);
}
