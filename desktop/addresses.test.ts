/*
 * Runs a table of addresses through `routeAddress` and checks whether each is shown here, handed
 * to the browser or dropped.
 */
import { equal } from 'node:assert/strict';
import { test } from 'node:test';
import { routeAddress } from './shell/addresses.ts';

const own = ['http://localhost:3000', 'file:///C:/Program%20Files/Books/pages/connection-error.html'];

/**
 * Another port or a longer host name makes an address foreign. Of files, the listed page alone is
 * shown, with or without a fragment.
 */
const cases = {
  'http://localhost:3000/?view=journal': 'here',
  'about:blank': 'here',
  '': 'here',
  'blob:http://localhost:3000/5c1b': 'here',
  'file:///C:/Program%20Files/Books/pages/connection-error.html#detail=x': 'here',
  'file:///C:/Windows/System32/calc.exe': 'nowhere',
  'http://localhost:3001/': 'browser',
  'http://localhost.example:3000/': 'browser',
  'https://example.com/help': 'browser',
  'mailto:ann@example.com': 'browser',
  'data:text/html,<script>1</script>': 'nowhere',
  'javascript:alert(1)': 'nowhere',
  'ms-settings:display': 'nowhere',
  'no address': 'nowhere',
};

test('windows show their own pages and nothing else', () => {
  for (const [address, way] of Object.entries(cases)) equal(routeAddress(address, own), way, address);
});
