// The styles that the screens of support share, added once.
import { addStyles } from '../../frame/browser/draw.ts';
import styles from './support.css' with { type: 'text' };

addStyles(styles);
