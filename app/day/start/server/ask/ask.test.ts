import { afterAll, beforeAll, describe, expect, onTestFinished, test, vi } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { packs } from '#packs/registry/server/door.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { features } from '#features.server.ts';
import { startAsk, startFuzzy } from '../../shared/ask.ts';
import { startHome } from '../../shared/home.ts';
import { addDays } from '../tasks-due.ts';
import { parseDate } from './dates.ts';

const today = localDay(new Date());

describe('a typed request', () => {
  let app: TestApp;
  beforeAll(async () => {
    app = await startTestApp(features);
    await app.store.put('company', { id: 'c1', companyName: 'Marsvik Seafood', companyUrl: 'marsvik.example' });
    await app.store.put('company', { id: 'c2', companyName: 'Maple Stone' });
    await app.store.put('company', { id: 'c3', companyName: 'Mühle' });
    await app.store.put('company', { id: 'c5', companyName: 'Hudson Products' });
    await app.store.put('opportunity', { id: 'o1', name: 'Spring deals' });
    await app.store.put('opportunity', { id: 'o2', name: 'New roof' });
    await app.store.put('contact', { id: 'p3', firstName: 'Spring' });
    await app.store.put('company', { id: 'c4', companyName: 'Stone & Kiln' });
    await app.store.put('contact', {
      id: 'p1',
      firstName: 'Dana',
      lastName: 'Castell',
      jobTitle: 'Buyer',
      phone: '+1 415 555 0134',
      company: 'Marsvik Seafood',
    });
    await app.store.put('contact', { id: 'p2', firstName: 'Dana', lastName: 'Castel', email: 'zones@mail.zovira.app' });
  });
  afterAll(() => app.close());

  test('whoever asks in January about December 31 means the one that has just passed', async () => {
    vi.useFakeTimers({ now: new Date(2027, 0, 4, 9), toFake: ['Date'] });
    onTestFinished(() => void vi.useRealTimers());
    for (const q of ['meetings on dec 31', 'what do I have on 12/31'])
      expect(await app.api(startAsk, { q })).toMatchObject({ view: 'day', date: '2026-12-31' });
  });

  test.each([
    ['what’s my day look like', { view: 'day', date: today }],
    ['what does tomorrow look like', { view: 'day', date: addDays(today, 1) }],
    ['My day', { view: 'day', date: today }],
    ['what do I have on tomorrow?', { view: 'day', date: addDays(today, 1) }],
    ['listings', { view: 'listings' }],
    ['matches', { view: 'mboard' }],
    ['open deals', { view: 'list', type: 'opportunity', f: { state: 'open' } }],
    ['open deals over $1,250,000', { view: 'list', type: 'opportunity', f: { state: 'open', min: 1_250_000 } }],
    ['show me all companies in Oslo', { view: 'list', type: 'company', f: { q: 'Oslo' } }],
    ['deals in the proposal stage', { view: 'list', type: 'opportunity', f: { q: 'proposal' } }],
    ['bring up the companies', { view: 'list', type: 'company', f: {} }],
    ['bring up Marsvik Seafood', { view: 'search', term: 'Marsvik Seafood' }],
    ['bring up company Marsvik', { view: 'search', term: 'Marsvik', type: 'company' }],
    ['update Dana Castell', { view: 'search', term: 'Dana Castell', update: {} }],
    ['create a zone for Marsvik Seafood', { view: 'act', act: 'prospect_zone', who: 'Marsvik Seafood' }],
    ['update the Marsvik roof price to 1.04M', { view: 'search', term: 'Marsvik roof', update: { field: 'price', value: '1.04M' } }],
    ['change Dana’s phone number to 555 0199', { view: 'search', term: 'Dana', update: { field: 'phone number', value: '555 0199' } }],
    [
      'set the stage of Marsvik roof to Proposal',
      { view: 'search', term: 'Marsvik roof', type: 'opportunity', update: { field: 'stage', value: 'Proposal' } },
    ],
    [
      'move the Marsvik deal to negotiation',
      { view: 'search', term: 'Marsvik', type: 'opportunity', update: { field: 'stage', value: 'negotiation' } },
    ],
    ['mark Marsvik as won', { view: 'search', term: 'Marsvik', type: 'opportunity', update: { field: 'stage', value: 'won' } }],
    ['update the Marsvik roof status pending', { view: 'search', term: 'Marsvik roof', update: { field: 'status', value: 'pending' } }],
    ['update company Marsvik', { view: 'search', term: 'Marsvik', type: 'company', update: {} }],
    ['create a rudi zadu for Dana Castell', { view: 'act', act: 'home_zone', who: 'Dana Castell' }],
    ['rudi zadu for Dana', { view: 'act', act: 'home_zone', who: 'Dana' }],
    ['the seller page for 18 Juniper', { view: 'act', act: 'seller_page', who: '18 Juniper' }],
    ['Add a buyer Dana Castell', { view: 'act', act: 'add_buyer', who: 'Dana Castell' }],
    ['set my targets', { view: 'act', act: 'targets', who: '' }],
    ['Prepare for a meeting', { view: 'act', act: 'meeting_prep', who: '' }],
    ['back up my data', { view: 'act', act: 'backup', who: '' }],
    ['my meetings', { view: 'act', act: 'day_items', who: 'meetings' }],
    ['meetings tomorrow', { view: 'day', date: addDays(today, 1) }],
    ['what’s due?', { view: 'act', act: 'tasks_due', who: '' }],
    ['leads from the website', { view: 'list', type: 'lead', f: { q: 'website' } }],
    ['tasks for tomorrow', { view: 'day', date: addDays(today, 1) }],
    ['marsvik seafood', { view: 'search', term: 'Marsvik Seafood', type: 'company' }],
    ['Marsvik?', { view: 'search', term: 'Marsvik Seafood', type: 'company' }],
    ['dana', { view: 'search', term: 'dana' }],
    ['zones@mail.zovira.app', { view: 'search', term: 'zones@mail.zovira.app' }],
    ['Dana Castel <Dana@Marsvik.example>', { view: 'search', term: 'dana@marsvik.example' }],
    ['https://www.marsvik.example/about', { view: 'search', term: 'marsvik.example', type: 'company' }],
    ['(415) 555-0134', { view: 'search', term: 'Dana Castell', type: 'contact' }],
    ['muehle', { view: 'search', term: 'Mühle', type: 'company' }],
    ['Friday’s meetings', { view: 'day', date: parseDate('friday', today) }],
    ['the roof deal', { view: 'search', term: 'roof', type: 'opportunity' }],
    ['roof deals', { view: 'list', type: 'opportunity', f: { q: 'roof' } }],
    ['seafood companies', { view: 'list', type: 'company', f: { q: 'seafood' } }],
    ['Dana at Marsvik', { view: 'search', term: 'Dana at Marsvik', type: 'contact' }],
    ['companies in the seafood industry', { view: 'list', type: 'company', f: { q: 'seafood' } }],
    ['update Dana Castell last name Müller', { view: 'search', term: 'Dana Castell', update: { field: 'last name', value: 'Müller' } }],
    ['day after tomorrow', { view: 'day', date: addDays(today, 2) }],
    ['Hey, do I have any meetings tomorrow?', { view: 'day', date: addDays(today, 1) }],
    ['bring up the Marsvik deal', { view: 'search', term: 'Marsvik', type: 'opportunity' }],
    ['bring up the Marsvik account', { view: 'search', term: 'Marsvik', type: 'company' }],
    ['deals won', { view: 'list', type: 'opportunity', f: { state: 'won' } }],
    ['show me open Marsvik deals', { view: 'list', type: 'opportunity', f: { q: 'Marsvik', state: 'open' } }],
    ['Marsvik’s open deals', { view: 'list', type: 'opportunity', f: { q: 'Marsvik', state: 'open' } }],
    ['bring up Marsvik’s contacts', { view: 'list', type: 'contact', f: { q: 'Marsvik' } }],
    ['Spring deals', { view: 'search', term: 'Spring deals', type: 'opportunity' }],
    ['Hudson Products', { view: 'search', term: 'Hudson Products', type: 'company' }],
    ['bring up Hudson Products', { view: 'search', term: 'Hudson Products' }],
    ['negotiation deals', { view: 'list', type: 'opportunity', f: { q: 'negotiation' } }],
    ['Dana’s deals', { view: 'list', type: 'opportunity', f: { q: 'Dana' } }],
    ['update Docks 4 to 9', { view: 'search', term: 'Docks 4 to 9', update: {} }],
    [
      'update Docks 4 to 9 amount to 120k',
      { view: 'search', term: 'Docks 4 to 9', type: 'opportunity', update: { field: 'amount', value: '120k' } },
    ],
    ['mark Docks 4 to 9 as won', { view: 'search', term: 'Docks 4 to 9', type: 'opportunity', update: { field: 'stage', value: 'won' } }],
    [
      'update Marsvik Seafood website www.marsvik.example',
      { view: 'search', term: 'Marsvik Seafood', update: { field: 'website', value: 'www.marsvik.example' } },
    ],
    [
      'update Dana Castell job title Head of Purchasing',
      { view: 'search', term: 'Dana Castell', update: { field: 'job title', value: 'Head of Purchasing' } },
    ],
    [
      'update Marsvik roof close date friday',
      { view: 'search', term: 'Marsvik roof', type: 'opportunity', update: { field: 'close date', value: 'friday' } },
    ],
    ['update First American Title Agency', { view: 'search', term: 'First American Title Agency', update: {} }],
    ['update Dana Castell mobile +43 664 123', { view: 'search', term: 'Dana Castell', update: { field: 'mobile', value: '+43 664 123' } }],
    [
      'change Marsvik roof amount from 48k to 52k',
      { view: 'search', term: 'Marsvik roof', type: 'opportunity', update: { field: 'amount', value: '52k' } },
    ],
    ['the Marsvik account', { view: 'search', term: 'Marsvik', type: 'company' }],
    ['contact Dana Castell', { view: 'search', term: 'Dana Castell', type: 'contact' }],
    ['Stone and Kiln', { view: 'search', term: 'Stone & Kiln', type: 'company' }],
    ['can you open Marsvik for me?', { view: 'search', term: 'Marsvik', isGuess: true }],
    ['update Flat 4 price to 12', { view: 'search', term: 'Flat 4', update: { field: 'price', value: '12' } }],
    ['marsvki seafodo', { view: 'search', term: 'Marsvik Seafood', type: 'company' }],
  ])('“%s” is placed without AI', async (q, understood) => {
    expect(await app.api(startAsk, { q })).toEqual({ ok: true, ...understood });
  });

  test.each([
    'what did we promise Marsvik?',
    'remind me to call Dana tomorrow',
    'how do I show a deal to a colleague?',
    'write to Marsvik Seafood about the roof',
    'add an event to my calendar tomorrow',
    'set a reminder for friday',
    'change my password',
    'open deals in March',
    'meetings early next month',
    'companies with no contacts',
    'companies with a phone number',
    'update me on the Marsvik deal',
    'stalled deals',
    'contacts over 50k',
    'hot deals',
    'new deal',
    'deals at risk',
    'Norwegian deals',
    'thanks',
  ])('“%s” is left to the assistant', async (q) => {
    expect(await app.api(startAsk, { q })).toMatchObject({ ok: false });
  });

  test('a bare name or day within a conversation is a reply', async () => {
    for (const q of ['Marsvik Seafood', 'friday']) expect(await app.api(startAsk, { q, talk: '1' })).toMatchObject({ ok: false });
    expect(await app.api(startAsk, { q: 'what does tomorrow look like', talk: '1' })).toMatchObject({ view: 'day' });
  });

  test('names that are nearly right are offered, the closest first, and never a mailbox of the product', async () => {
    const near = async (q: string, type?: string): Promise<unknown> => app.api(startFuzzy, { q, type });
    expect(await near('dana castle')).toMatchObject({ rows: [{ type: 'contact', id: 'p1', sub: 'Buyer · Marsvik Seafood' }] });
    expect(await near('mapel stone', 'contact')).toEqual({ ok: true, rows: [] });
    expect(await near('ma')).toEqual({ ok: true, rows: [] });
    await app.store.patch('company', 'c2', { companyName: 'Stonemason' });
    expect(await near('mapel stone')).toEqual({ ok: true, rows: [] });
  });
});

test('what the start page offers each line of work opens what its words say', async () => {
  const plain = await startTestApp(features);
  const base = await plain.api(startHome, {});
  expect(base).toMatchObject({ pack: { subtitle: 'A name, an account, or what you want done.', re: false } });
  const ids = ['', ...plain.use(packs).VERTICAL_PACKS.keys()];
  await plain.close();
  for (const id of ids) {
    const app = await startTestApp(features);
    const pack = app.use(packs).getPack(id);
    if (pack) await app.use(packs).install(pack);
    const home = await app.api(startHome, {});
    if (!home.ok || !home.pack) throw new Error(`the home page of ${id} can't be read`);
    const { basics, samples, hints, howto } = home.pack;
    const asked = [...basics.flatMap(({ ask = [] }) => ask), ...samples.filter((sample) => !sample.endsWith(' '))];
    for (const q of asked) {
      const understood = await app.api(startAsk, { q });
      expect(understood, `${id}: ${q}`).toMatchObject({ ok: true, view: expect.stringMatching(/^(?:day|list|listings)$/) });
    }
    for (const { id: walkthrough, title } of howto)
      expect(await app.api(startAsk, { q: title }), `${id}: ${title}`).toMatchObject({ view: 'act', act: walkthrough });
    for (const [noun, type] of Object.entries(hints))
      expect(await app.api(startAsk, { q: `bring up ${noun} Marsvik` }), `${id}: ${noun}`).toMatchObject({ term: 'Marsvik', type });
    await app.close();
  }
});
