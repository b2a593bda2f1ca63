// A picture that goes along with a report or an answer: picked or dropped, and shown before it is sent.
import { html, nothing, type TemplateResult } from '../../frame/browser/draw.ts';
import { icon } from '../../frame/browser/icons.ts';
import { readAsAddress } from '../../frame/browser/picture-file.ts';
import { largestPicture } from '../common/reports.ts';
import { refuse } from './support-service.ts';

interface PictureFieldOptions {
  /** Ids of the file input, of what shows the picture and its name, and of what stands there without one. */
  ids: { input: string; preview: string; image: string; placeholder: string; name?: string };
  tooLarge: string;
  /** The refusal of other files; absent: any file is taken. */
  notPicture?: string;
}

export class PictureField {
  /** The file as a data address, or null. */
  data: string | null = null;
  readonly #options: PictureFieldOptions;

  constructor(options: PictureFieldOptions) {
    this.#options = options;
  }

  template(): TemplateResult {
    const { ids } = this.#options;
    return html`<div class="file-field picture-field" @dragover=${hover} @dragleave=${leave}
        @drop=${(event: DragEvent) => this.#drop(event)}>
      <label id=${ids.placeholder}>${icon('attach')}<span>Add a screenshot</span>
        <input type="file" class="visually-hidden" id=${ids.input} accept="image/*" aria-label="Screenshot"
          @change=${() => this.#take()}>
        <small>Choose one or drop it here, up to 5 MB</small></label>
      <figure id=${ids.preview} class="hidden"><img id=${ids.image} alt="The attached screenshot">
        <figcaption id=${ids.name ?? nothing}></figcaption>
        <button type="button" class="btn btn-small" @click=${() => this.clear()}>${icon('delete')}Remove</button></figure>
    </div>`;
  }

  clear(): void {
    this.data = null;
    this.#input().value = '';
    this.#show('');
  }

  /** A refused file leaves the picture that is attached already. */
  async #take(): Promise<void> {
    const { tooLarge, notPicture } = this.#options;
    const [file] = this.#input().files ?? [];
    if (!file) return;
    const refusal =
      notPicture && !file.type.startsWith('image/') ? notPicture : file.size > largestPicture ? tooLarge : null;
    if (refusal) {
      this.#input().value = '';
      refuse(refusal);
      return;
    }
    this.data = await readAsAddress(file);
    this.#show(`${file.name} (${Math.round(file.size / 1024)} KB)`);
  }

  #show(name: string): void {
    const { ids } = this.#options;
    const preview = document.getElementById(ids.preview)!;
    preview.classList.toggle('hidden', this.data === null);
    preview.querySelector('figcaption')!.textContent = name;
    document.getElementById(ids.placeholder)!.classList.toggle('hidden', this.data !== null);
    const image = document.getElementById(ids.image) as HTMLImageElement;
    if (this.data) image.src = this.data;
    else image.removeAttribute('src');
  }

  #drop(event: DragEvent): void {
    event.preventDefault();
    leave(event);
    const files = event.dataTransfer?.files;
    if (!files?.[0]?.type.startsWith('image/')) return;
    this.#input().files = files;
    void this.#take();
  }

  #input(): HTMLInputElement {
    return document.getElementById(this.#options.ids.input) as HTMLInputElement;
  }
}

function hover(event: DragEvent): void {
  event.preventDefault();
  (event.currentTarget as Element).classList.add('hovered');
}

function leave(event: DragEvent): void {
  (event.currentTarget as Element).classList.remove('hovered');
}
