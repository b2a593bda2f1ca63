import { fillFromAddress } from './address-content.ts';

const { name } = fillFromAddress(['name', 'text']);
document.title = name;
