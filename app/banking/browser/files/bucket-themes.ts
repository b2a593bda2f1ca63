// What the place looks like into which statements are dropped. Each user of the browser has a favourite.
import { html, type TemplateResult } from '../../../frame/browser/draw.ts';

/**
 * Holds the texts, picture and CSS values of the drop place for each theme, and turns a stored or
 * passed name into one that the table has. It keeps no state: the dialog looks up the current
 * theme here whenever it draws or speaks. The names are a union that keys the table, so a name
 * without an entry fails the type check.
 */
export interface PdfTheme {
  label: string;
  /** The picture, where it isn't drawn. */
  icon: string;
  /**
   * Takes precedence over `icon` where it is present, which is why the bucket can leave its `icon`
   * empty.
   */
  iconHtml?: TemplateResult;
  dropMessage: string;
  processingMessage: string;
  successMessage: string;
  gradient: string;
  /**
   * A complete CSS value with name, length and repetition; the name has to match keyframes in the
   * stylesheet.
   */
  animation: string;
}

export type PdfThemeName = 'bucket' | 'hopper' | 'forge' | 'wizard';

const bucketDrawing = html`<svg width="80" height="80" viewBox="0 0 80 80" aria-hidden="true">
  <path d="M16 26 A24 22 0 0 1 64 26" fill="none" stroke="#b8bcc2" stroke-width="2.5"/>
  <path d="M14 28 L22 72 Q40 78 58 72 L66 28 Z" fill="#a0622d" stroke="#4a2a10" stroke-width="2"/>
  <path d="M22 34 L28 70" stroke="#ffffff" stroke-opacity="0.25" stroke-width="4" stroke-linecap="round"/>
  <ellipse cx="40" cy="28" rx="26" ry="8" fill="#2d1a0b" stroke="#4a2a10" stroke-width="2"/>
  <ellipse class="bucket-water" cx="40" cy="30" rx="21" ry="4" fill="#4aa3df" fill-opacity="0.6"/></svg>`;

/**
 * The order of the entries is also the order of the theme buttons, since the dialog builds them
 * from this table.
 */
export const PDF_THEME_CONFIG: Readonly<Record<PdfThemeName, PdfTheme>> = {
  bucket: {
    label: 'Bucket',
    icon: '',
    iconHtml: bucketDrawing,
    dropMessage: 'Toss in your statements!',
    processingMessage: 'Sloshing through the numbers...',
    successMessage: 'Transactions collected!',
    gradient: 'linear-gradient(#7d3f12, #3f1f08)',
    animation: 'bucketWobble 2s ease-in-out infinite',
  },
  hopper: {
    label: 'Hopper',
    icon: '\u2699\ufe0f',
    dropMessage: 'Feed the machine!',
    processingMessage: 'Grinding through data...',
    successMessage: 'Sorted and processed!',
    gradient: 'linear-gradient(#5d6b7a, #2f4f4f)',
    animation: 'hopperFunnel 1.5s ease-in-out infinite',
  },
  forge: {
    label: 'Forge',
    icon: '\u{1f525}',
    dropMessage: 'Throw statements into the forge!',
    processingMessage: 'Smelting your data...',
    successMessage: 'Pure transaction gold!',
    gradient: 'linear-gradient(#c81e1e, #5c0a0a)',
    animation: 'forgeGlow 1s ease-in-out infinite alternate',
  },
  wizard: {
    label: 'Wizard',
    icon: '\u{1f9d9}\u200d\u2642\ufe0f',
    dropMessage: 'Cast your PDFs into the cauldron!',
    processingMessage: 'Conjuring transactions...',
    successMessage: 'Magic complete!',
    gradient: 'linear-gradient(#7e3fb5, #2e0a57)',
    animation: 'wizardSparkle 2s ease-in-out infinite',
  },
};

/** Another version of the page may have stored a theme that isn't one any more. */
export function knownTheme(name: string | null): PdfThemeName {
  // `hasOwn` and not `in`, because a name such as "toString" is inherited by the table and would
  // pass without being a theme. Null, the empty name and unknown names give the bucket.
  return name && Object.hasOwn(PDF_THEME_CONFIG, name) ? (name as PdfThemeName) : 'bucket';
}
