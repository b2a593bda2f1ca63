// The main page: the frame, and what every area offers there.
import './frame/browser/styles.css';
import { startPage } from './frame/browser/start.ts';

startPage([]);
