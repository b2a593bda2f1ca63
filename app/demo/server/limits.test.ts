/*
 * Tests the limits on entering and on asking the assistant, the crawler pattern and the New York
 * dates of visits. The limiter and the tracker keep their counts from one test to the next, so the
 * tests set counts and dates by hand instead of waiting for an hour or a day to pass.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { askedInDemo, demoAiTracker } from '../../frame/server/demo.ts';
import { _checkDemoRateLimit, _demoRateLimiter, DEMO_BOT_UA_RE } from './entry-limits.ts';
import { etDateKey, formatET } from './statistics.ts';

test('an address enters so often an hour, and again when the hour is over', () => {
  process.env.DEMO_RATE_LIMIT_MAX = '2';
  const enter = () => _checkDemoRateLimit('192.0.2.1').allowed;
  assert.deepEqual([enter(), enter(), enter()], [true, true, false]);
  assert.equal(_checkDemoRateLimit('192.0.2.2').allowed, true);
  // Puts the end of the hour in the past, so the next call finds now > resetAt and starts a bucket
  // with count 1.
  _demoRateLimiter.get('192.0.2.1')!.resetAt = Date.now() - 1;
  assert.equal(enter(), true);
});

test('the assistant answers an address ten times a day, and everybody together so often', () => {
  const ask = (ip: string) => {
    const answer = demoAiTracker.check(ip);
    if (answer.allowed) demoAiTracker.record(ip);
    return answer;
  };
  // The answer already subtracts the question being asked: the first of ten leaves 9, the tenth 0.
  const remaining = Array.from({ length: 10 }, () => ask('192.0.2.1').remaining);
  assert.deepEqual([remaining[0], remaining[9]], [9, 0]);
  assert.deepEqual(ask('192.0.2.1'), {
    ...{ allowed: false, remaining: 0 },
    reason: "You've used all 10 AI messages in this demo session.",
  });
  // This address hasn't asked before, so only the total of everybody can refuse it.
  demoAiTracker.dailyCount = demoAiTracker.MAX_DAILY;
  assert.match(String(Object(ask('192.0.2.2')).reason), /daily usage limit/);
  // A stored date other than today starts the counts anew, even for the address that had used up
  // its ten.
  demoAiTracker.dailyDate = '2020-01-01';
  assert.equal(ask('192.0.2.1').remaining, 9);
});

test('neither many questions at once nor endless steps get past the limit', async () => {
  process.env.DEMO_MODE = 'true';
  const ask = (isFurtherStep: boolean) => askedInDemo({ ip: '192.0.2.9', isFurtherStep }, async () => 'answer');
  const countAnswers = async (asked: Promise<string>[]) =>
    (await Promise.allSettled(asked)).filter(({ status }) => status === 'fulfilled').length;
  demoAiTracker.dailyCount = 0;
  // A failed question costs nothing: ten of the next 30 are still answered.
  const failing = askedInDemo({ ip: '192.0.2.9', isFurtherStep: false }, () => Promise.reject(new Error('No service')));
  await assert.rejects(failing, /No service/);
  assert.equal(await countAnswers(Array.from({ length: 30 }, () => ask(false))), 10);
  // Further steps go on after the ten questions are spent, but not forever: 10 answers and 190
  // steps make 200.
  assert.equal(await countAnswers(Array.from({ length: 300 }, () => ask(true))), 190);
  delete process.env.DEMO_MODE;
});

test('people are no crawlers', () => {
  const people = [
    'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/140.0.0.0 Safari/537.36',
    'Mozilla/5.0 (iPhone; CPU iPhone OS 18_0 like Mac OS X) AppleWebKit/605.1.15 Version/18.0 Mobile/15E148 Safari/604.1',
  ];
  const crawlers = ['DuckDuckBot/1.1', 'Twitterbot/1.0', 'Java/21.0', 'Go-http-client/2.0', 'python-requests/2.32'];
  assert.deepEqual(
    people.filter((agent) => DEMO_BOT_UA_RE.test(agent)),
    [],
  );
  assert.deepEqual(
    crawlers.filter((agent) => !DEMO_BOT_UA_RE.test(agent)),
    [],
  );
});

test('a visit counts for the day in New York', () => {
  const visit = '2026-01-02T03:30:00Z';
  // New York is five hours behind UTC in January, so 03:30 on the 2nd is 22:30 on the 1st.
  assert.deepEqual([formatET(visit), etDateKey(visit)], ['2026-01-01T22:30:00 ET', '2026-01-01']);
  assert.equal(formatET('2026-01-02T05:00:00Z'), '2026-01-02T00:00:00 ET');
  for (const value of ['', null, 'soon']) assert.deepEqual([formatET(value), etDateKey(value)], [null, null]);
});
