// The dialog in which a file becomes records of one list: what is new there is ticked, what is on file stays as it is.
import { type Content, draw, html, nothing } from '../../../frame/browser/draw.ts';
import { figure } from '../../../frame/browser/figures.ts';
import { field } from '../../../frame/browser/form.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { isAborted, RequestError, request } from '../../../frame/browser/request.ts';
import type { CommittedContacts, ImportedContact, PreviewedContacts } from '../../common/list-imports.ts';
import { ImportProgress } from '../import-progress.ts';
import { sendFile } from '../wizard/import-runs.ts';

/**
 * What differs between the lists. The dialog takes these functions off the object and calls them
 * bare, so none of them may rely on `this`. They are called at the moment of use, not once at the
 * start, so their answers may change from one opening to the next.
 */
interface ListImport {
  /** Begins the ids of the dialog's elements. */
  prefix: 'contactImport' | 'srImport';
  /**
   * Without a slash at its end: `/preview` and `/commit` are added to it.
   */
  path(): string;
  /** What is imported, as in 'clients'. */
  nouns(): string;
  /**
   * `adding` stands before the number and `created` at the end, as in "Adding 3 clients…" and "3
   * clients added". `refused` is shown for errors that aren't a `RequestError`.
   */
  words: { reading: string; nothingChosen: string; adding: string; created: string; refused: string; button: string };
  /** What else the commit sends. */
  choices?(): object;
  /** What a row says beside the name. */
  details(contact: ImportedContact): readonly (string | null | undefined)[];
  /**
   * The notice pops up as plain text, while the result stays in the dialog in place of the rows.
   */
  done(answer: CommittedContacts): { notice: string; result: Content };
  /** Reads the list anew. */
  changed(): unknown;
}

/**
 * Goes from a chosen file to a preview, from its ticked rows to a commit, and back to nothing. The
 * page has to hold elements whose ids are the prefix followed by "File", "Result" and "CommitBtn",
 * since they are looked up without a check for null.
 */
export class ListImportDialog {
  private readonly list: ListImport;
  /**
   * The answer that the rows on the page were drawn from; their `data-i` counts into its
   * `to_create`. Null when there is nothing to commit.
   */
  private preview: PreviewedContacts | null = null;

  constructor(list: ListImport) {
    this.list = list;
  }

  /** Below the dialog, so that it stays in reach beside a long list. */
  footer(): Content {
    const { prefix, words } = this.list;
    return html`<button type="button" class="btn" data-close>Close</button>
      <button type="button" class="btn btn-primary writes hidden" id=${`${prefix}CommitBtn`} @click=${() => this.commit()}>${words.button}</button>`;
  }

  /** Nothing of an earlier file is left when the dialog opens again. */
  forget(): void {
    this.keep(null);
  }

  /**
   * The one place that sets `preview`, so that the button follows it: it shows only while there is
   * at least one new contact.
   */
  private keep(preview: PreviewedContacts | null): void {
    this.preview = preview;
    const isUseful = Boolean(preview?.to_create.length);
    document.getElementById(`${this.list.prefix}CommitBtn`)!.classList.toggle('hidden', !isUseful);
  }

  async showPreview(): Promise<void> {
    const { prefix, path, words } = this.list;
    const [file] = field(`${prefix}File`).files ?? [];
    if (!file) {
      showNotice('Choose a file first', 'error');
      return;
    }
    const result = this.result();
    draw(result, html`<p class="text-muted" role="status">${words.reading}</p>`);
    try {
      const preview = await latest(result, sendFile<PreviewedContacts>(`${path()}/preview`, file, {}));
      // Nothing comes back when this answer no longer counts, and then the page is left as it is.
      if (!preview) return;
      this.keep(preview);
      draw(result, this.previewTemplate(preview));
    } catch (error) {
      // An aborted request is no failure to tell of.
      if (isAborted(error)) return;
      const sentence = error instanceof RequestError ? error.message : 'Preview failed';
      draw(result, html`<p class="message message-error" role="alert">${sentence}</p>`);
    }
  }

  toggleAll(ticked: boolean): void {
    for (const box of this.boxes()) box.checked = ticked;
  }

  async commit(): Promise<void> {
    if (!this.preview) return;
    const { words, path, nouns, choices, done, changed } = this.list;
    const { to_create: found } = this.preview;
    // The ticks live on the page alone. With the first and third of three rows ticked, `data-i` is
    // 0 and 2, and `found[0]` and `found[2]` are sent just as the preview gave them.
    const to_create = this.boxes()
      .filter(({ checked }) => checked)
      .map(({ dataset }) => found[Number(dataset.i)]!);
    if (to_create.length === 0) {
      showNotice(words.nothingChosen, 'error');
      return;
    }
    const label = `${words.adding} ${to_create.length} ${nouns()}…`;
    // Begins after the checks above, so no progress is left open when there is nothing to send.
    ImportProgress.start({ title: `Importing ${nouns()}…`, indeterminate: true, label });
    try {
      // Without `choices` the spread adds nothing, and the body is the contacts alone.
      const body = { to_create, ...choices?.() };
      const answer = await request<CommittedContacts>('POST', `${path()}/commit`, body);
      ImportProgress.finish(`${answer.created} ${nouns()} ${words.created}`);
      const { notice, result } = done(answer);
      showNotice(notice, 'success');
      // Before the result is drawn over the rows, so that the button is gone and the same preview
      // can't be committed twice.
      this.forget();
      draw(this.result(), html`<div class="message message-success" role="status">${result}</div>`);
      await changed();
    } catch (error) {
      // When the request fails, preview and ticks are still there, so the commit can be tried
      // again.
      ImportProgress.fail(error instanceof RequestError ? error.message : words.refused);
      showFailure(error, '', words.refused);
    }
  }

  private result(): HTMLElement {
    return document.getElementById(`${this.list.prefix}Result`)!;
  }

  private boxes(): HTMLInputElement[] {
    return [...this.result().querySelectorAll<HTMLInputElement>(`.${this.list.prefix}Row`)];
  }

  private previewTemplate(preview: PreviewedContacts): Content {
    // Both the default and the check of `preview.conflicts` below are needed: a list that knows no
    // conflicts shows no such figure, while an empty array shows a 0.
    const { to_create: found, already_exists: known, conflicts = [] } = preview;
    return html`<dl class="figures">${figure('In the file', count(preview.total_in_file))}${figure('New', count(found.length))}
        ${figure('Already on file', count(known.length))}
        ${preview.conflicts ? figure('Other initials', count(conflicts.length), conflicts.length > 0 ? 'text-danger' : '') : nothing}</dl>
      ${found.length > 0 ? this.newTemplate(found) : html`<p>Everyone in the file is on file already.</p>`}
      ${knownTemplate(`Other initials on file, left as they are`, conflicts)}${knownTemplate(`Already on file, left as they are`, known)}`;
  }

  private newTemplate(found: readonly ImportedContact[]): Content {
    // Empty details are dropped before joining, so 'Acme', null and '555' become "Acme · 555" with
    // no stray dot. Every row starts ticked, as does the box above them, which goes through
    // `toggleAll`.
    const { prefix, details } = this.list;
    return html`<div class="table-wrap"><table class="table"><thead><tr><th class="col-tick">
        <input type="checkbox" aria-label="Import all" checked @change=${({ target }: Event) => this.toggleAll((target as HTMLInputElement).checked)}></th>
        <th>New</th><th></th></tr></thead>
      <tbody>${found.map((contact, index) => {
        const said = details(contact).filter(Boolean).join(' · ');
        return html`<tr><td class="col-tick"><input type="checkbox" class=${`${prefix}Row`} data-i=${index} aria-label="Import ${contact.name}" checked></td>
          <td class="clip" title=${contact.name}>${contact.name}</td><td class="clip fills text-muted" title=${said}>${said}</td></tr>`;
      })}</tbody></table></div>`;
  }
}

const count = (value: number): string => value.toLocaleString('en-US');

/**
 * Folded away, and left out altogether when empty. A contact with `existing_initials` shows both
 * sides, as in "Ann: AB in the file, AC here"; any other shows just its name.
 */
function knownTemplate(title: string, known: readonly ImportedContact[]): Content {
  if (known.length === 0) return null;
  return html`<details><summary>${title}: ${count(known.length)}</summary>
    <ul class="bullets">${known.map(({ name, initials, existing_initials: former }) =>
      former ? html`<li>${name}: ${initials} in the file, ${former} here</li>` : html`<li>${name}</li>`,
    )}</ul></details>`;
}
