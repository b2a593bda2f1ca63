/*
 * Runs describeDevice over a table of user agents and compares all answers with the expected words
 * at once.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { describeDevice } from './devices.ts';

test('devices are named by what tells them apart', () => {
  const windows = 'Mozilla/5.0 (Windows NT 10.0; Win64; x64)';
  // The Edge and Corvanta Pro agents also contain Chrome/, so these rows hold only while browsers
  // lists both before Chrome.
  const devices = {
    [`${windows} Chrome/150.0 Safari/537.36`]: 'Chrome on Windows',
    [`${windows} Chrome/150.0 Safari/537.36 Edg/150.0`]: 'Edge on Windows',
    [`${windows} CorvantaPro/1.0 Chrome/150.0 Safari/537.36`]: 'the Corvanta Pro app on Windows',
    'Mozilla/5.0 (Linux; Android 16) Chrome/150.0 Mobile Safari/537.36': 'Chrome on Android',
    'SomeProgram (Macintosh)': 'a device running Mac',
    'curl/8.0': 'another device',
    '': 'another device',
  };
  assert.deepEqual(Object.fromEntries(Object.keys(devices).map((agent) => [agent, describeDevice(agent)])), devices);
});
