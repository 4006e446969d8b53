import { expect, onTestFinished, test } from 'vitest';
import { features } from '#features.server.ts';
import { publishing } from '#zones/hub/server/door.ts';
import { publishTestZone } from '#zones/hub/server/testing.ts';
import { startAccounts } from '../../stand-ins/accounts.ts';
import { fails, startAi } from '../../stand-ins/ai.ts';
import { startWorld } from '../testing.ts';
import { materialFor } from './ask.ts';

test('the chat answers from the stored bundle, behind the password, as often a day as its owner allows', async () => {
  const vendor = await startAi(fails.outOfCredit, 'Five years.');
  onTestFinished(() => vendor.close());
  await using world = await startWorld(features, ['ann@quill.example'], { more: { AI_KEY: 'house-key', AI_URL: `${vendor.url}/v1` } });
  const [ann] = world.installs;
  const zone = await publishTestZone(ann, { password: 'fjord' });
  const question = { password: 'fjord', text: 'How long is the warranty?' };
  expect(await zone.ask('roomAsk', question)).toMatchObject({ ok: false, error: 'This page has no chat.' });

  const filler = Array.from({ length: 40 }, (_, at) => ({ t: `Chapter ${at}`, x: 'How the doors are hung. '.repeat(50) }));
  const know = [...filler, { t: 'Terms', x: 'The warranty runs five years.' }];
  await ann.use(publishing).republish(zone.id, (content) => ({ ...content, ask: { on: true } }), { ask: { perDay: 1, know } });
  expect(JSON.stringify(await zone.ask('roomGet', question))).not.toContain('warranty');
  expect(await zone.ask('roomAsk', { ...question, password: 'guess' })).toMatchObject({ needPassword: true });

  // An answer that failed is not one of the day's.
  expect(await zone.ask('roomAsk', question)).toMatchObject({ ok: false, error: expect.stringContaining('can’t answer right now') });
  expect(await zone.ask('roomAsk', question)).toEqual({ ok: true, answer: 'Five years.' });
  expect(vendor.received.at(-1)?.body).toContain('The warranty runs five years.');
  expect(vendor.received.at(-1)?.body).toMatch(/It is \w{3}, \d\d \w{3} 20\d\d/);
  expect(await zone.ask('roomAsk', question)).toMatchObject({ ok: false, error: expect.stringContaining('for today') });
});

test('a question is answered from what it is about, and not from what shares its “what are our”', () => {
  const hours = Array.from({ length: 25 }, () => ({ t: 'Visits', g: '', x: 'What our warehouses are like at all hours. '.repeat(24) }));
  const deals = Array.from({ length: 30 }, (_, at) => ({ t: 'At a glance', g: `Firm ${at}.`, x: `Deal: ${at} doors` }));
  const material = materialFor('What are our biggest deals this week?', [...hours, ...deals]);
  expect(deals.filter(({ g }) => !material.includes(g))).toEqual([]);
});

test('a zone that requires an account opens to the verified accounts of its viewers alone', async () => {
  const accounts = await startAccounts();
  onTestFinished(() => accounts.close());
  await using world = await startWorld(features, ['ann@quill.example'], { more: { SIGN_IN_KEY: 'web-key', SIGN_IN_URL: accounts.url } });
  const [ann] = world.installs;
  const zone = await publishTestZone(ann);
  const viewers = { [zone.ref]: { name: 'Elin Berg', email: 'elin@marsvik.example' }, other: { email: 'new@marsvik.example' } };
  await ann.use(publishing).republish(zone.id, (content) => ({ ...content, viewers, requireSignIn: true }));

  for (const sent of [{ ref: zone.ref, dev: 'a' }, { idToken: 'forged' }, { idToken: 'token of new@marsvik.example' }]) {
    expect(await zone.ask('roomGet', sent)).toEqual({ ok: false, error: 'Sign in to open this room.', needSignIn: true });
    expect(await zone.ask('roomDelta', { ...sent, kind: 'comment', text: 'Hi' })).toMatchObject({ needSignIn: true });
  }
  expect(await zone.ask('roomGet', { idToken: 'token of eve@else.example', ref: zone.ref })).toMatchObject({ notOnRoom: true });
  const { payload } = await zone.ask('roomGet', { idToken: 'token of elin@marsvik.example', ref: 'other' });
  expect(Object.keys(payload?.viewers ?? {})).toEqual([zone.ref]);
});
