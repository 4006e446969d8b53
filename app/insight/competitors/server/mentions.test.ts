import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { provide } from '#core/server/feature.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { actOnProposal } from '#ai/agents/shared/queue-routes.ts';
import { recordContext } from '#ai/models/server/door.ts';
import { webReader } from '#book/documents/server/door.ts';
import { updateDeal } from '#book/deals/shared/deal-routes.ts';
import { closeTo, firmsIn, nameLike } from '../shared/company-name.ts';
import { addCompetitor, attachToCompetitor, competitorSetup, competitorSources, readCompetitorPage } from '../shared/setup.ts';
import { battlecards } from './door.ts';
import { _compScanText } from './known.ts';
import { competitorsNamed } from './mentions.ts';

const type = tableName('competitor');
let app: TestApp;
beforeEach(async () => {
  const page = async (url: string) => ({ url, title: 'Nordlight', text: 'They sell sensors.', links: [] });
  app = await startTestApp([...features, { services: [provide(webReader, () => ({ page, allows: async () => true }))] }]);
  const definition = { type, label: 'Competitors', labelSingular: 'Competitor', fields: ['name', 'researchedDate'] };
  await app.store.put('entity_def', { id: 'custom-entity-registry', types: { [type]: definition } } as never);
  await app.store.put(type, { id: 'nord', name: 'Nordlight' });
  await app.store.put(type, { id: 'plus', name: 'Nordlight Plus', aliases: 'NLP; Nord+' });
  await app.store.put('company', { id: 'harlow', companyName: 'Harlow' });
  await app.store.put('contact', { id: 'dana', firstName: 'Dana', lastName: 'Lee', companyId: 'harlow' });
  await app.store.put('opportunity', { id: 'deal', name: 'Sensors', stage: 'Proposal', companyId: 'harlow' });
});
afterEach(() => app.close());

const write = (id: string, text: string) =>
  app.store.put('note', { id, text, entityType: 'company', entityId: 'harlow', companyId: 'harlow', date: new Date().toISOString() });
const waiting = () => app.store.getAll('automation_pending').filter(({ status }) => status === 'pending');

test('a text names the longest of the competitors that share a word, and each once', () => {
  const index = [{ name: 'Nordlight Plus', alt: ['NLP'] }, { name: 'Nordlight' }, { name: 'Crate' }];
  const found = (text: string): string[] => _compScanText(text, index).map(({ name }) => name);
  expect(found('They like Nordlight Plus, or NLP as they say')).toEqual(['Nordlight Plus']);
  expect(found('Nordlight Plus, not plain Nordlight; two crates')).toEqual(['Nordlight Plus', 'Nordlight']);
  expect(found('(Crate).')).toEqual(['Crate']);
  const firms = [{ name: 'Nordlight Plus GmbH' }, { name: 'Nordlight GmbH' }, { name: "O'Hara Systems" }];
  expect(_compScanText('Nordlight Plus and O’Hara Systems', firms)).toEqual([firms[0], firms[2]]);
});

test('a competitor is meant without its legal form too', async () => {
  await app.store.put(type, { id: 'kaldt', name: 'Kaldt Systems GmbH' });
  await app.store.put(type, { id: 'target', name: 'Target Corp.' });
  await write('n1', 'They are evaluating Kaldt Systems. The target date is May.');
  await write('n2', 'We are up against Target.');
  await expect.poll(() => app.store.getLinked('target')).toContain('n2');
  expect([app.store.getLinked('kaldt').includes('n1'), app.store.getLinked('target').includes('n1'), waiting()]).toEqual([true, false, []]);
  expect(await app.api(addCompetitor, { name: 'Kaldt Systems' })).toMatchObject({ id: 'kaldt', existed: true });
});

test.each([
  ['They are evaluating Frostek and Kaldt Systems next week.', ['Frostek', 'Kaldt Systems']],
  ['We are up against Frostek. Dana likes us.', ['Frostek']],
  ['Evaluating Frostek, Kaldt Systems. Decision in May.', ['Frostek', 'Kaldt Systems']],
  ['They are currently using spreadsheets, evaluating several vendors.', []],
  ['Instead of Friday we meet on Monday', []],
  ["They are evaluating Frostek's platform. Currently using SAP S/4HANA.", ['Frostek', 'SAP']],
  ['Competitors: Frostek, Kaldt Systems\nIncumbent: Varden', ['Frostek', 'Kaldt Systems', 'Varden']],
])('"%s" names %j', (text, expected) => {
  expect(competitorsNamed(text).map(({ name }) => name)).toEqual(expected);
});

test.each([
  ['- Varden (on price)\n- Ostrell: cheaper, no certificates', ['Varden', 'Ostrell']],
  ['Competitors: Varden, on price, and Thermo, Inc.', ['Varden', 'Thermo']],
  ['Current provider: Varden\nOstrell?', ['Varden', 'Ostrell']],
  ['1. Müller Kälte GmbH & Co. KG\n2. Ostrell', ['Müller Kälte GmbH & Co. KG', 'Ostrell']],
  ['SAP S/4HANA, Varden/Ostrell', ['SAP S/4HANA', 'Varden', 'Ostrell']],
  ['vs. Varden', ['Varden']],
  ['N/A', []],
  ['Not mentioned in the notes', []],
])('the competition %j names %j', (text, expected) => expect(firmsIn(text)).toEqual(expected));

test('what can be a name, and what is a misspelling of one', () => {
  expect(['Nordlight', '3 other vendors', 'evaluating several', 'a', 'chose the cheaper one'].map(nameLike)).toEqual([
    true,
    false,
    false,
    false,
    false,
  ]);
  expect([closeTo('Nordlight', 'Norldight'), closeTo('Zoho', 'Zoha'), closeTo('Crate', 'Grate'), closeTo('Frostek', 'Forstk')]).toEqual([
    true,
    false,
    true,
    false,
  ]);
});

test('a note links who is on file, an unknown name waits for a yes, and a lost deal moves the win rate', async () => {
  await app.saveConfig({ orgName: 'Quill Stone Instruments, Inc.', userEmail: 'elin@quillstone.example' });
  await write('n0', 'Shortlisted: Quillstone, Quill Stone Instruments');
  await write('n1', 'They prefer Nordlight Plus. They are also evaluating Frostek and Dana.');
  await expect.poll(waiting).toMatchObject([{ kind: 'competitor_new', payload: { name: 'Frostek' }, entityId: 'harlow' }]);
  expect([app.store.getLinked('plus').toSorted(), app.store.getLinked('nord')]).toEqual([['deal', 'n1'], []]);
  expect(app.store.get(type, 'plus')).toMatchObject({ dealsFaced: 1, status: 'In play' });
  await app.store.put('company', { id: 'gym', companyName: 'Gym', space: 'life' });
  await app.store.put('note', { id: 'own', text: 'Evaluating Liftek, or Nordlight Plus.', companyId: 'gym', entityId: 'gym' });
  await write('n2', 'Again: evaluating Frostek.');
  expect(app.store.findLite(type, [])).toHaveLength(2);
  expect(await app.api(actOnProposal, { id: waiting()[0]!.id, verb: 'approve' })).toMatchObject({ ok: true });
  const added = app.store.getAll(type).find(({ name }) => name === 'Frostek');
  expect(app.store.getLinked(added!.id)).toEqual(expect.arrayContaining(['deal', 'n1']));
  expect(waiting()).toEqual([]);

  await app.api(updateDeal, { action: 'update', oppId: 'deal', updates: { stage: 'Closed Lost' } });
  await expect.poll(() => app.store.get(type, 'plus')).toMatchObject({ dealsLost: 1, winRate: 0, status: 'Faced' });
  await app.api(updateDeal, { action: 'update', oppId: 'deal', updates: { dealSummary: { competition: 'Nordlight' } } });
  await expect.poll(() => app.store.get(type, 'nord')).toMatchObject({ dealsLost: 1, winRate: 0 });
  await app.api(updateDeal, { action: 'update', oppId: 'deal', updates: { dealSummary: { competition: '' } } });
  await expect.poll(() => app.store.get(type, 'nord')).toMatchObject({ dealsFaced: 0, dealsLost: 0 });
  const cards = app.use(battlecards)()([{ id: 'deal' }, { id: 'deal' }]);
  expect(cards.map(({ name }) => name)).toEqual(['Nordlight Plus', 'Frostek']);
  // Who writes of the deal reads whom it was lost to, and what goes to the customer doesn't tell.
  await app.store.patch(type, 'plus', { strengths: 'Cheap\nprobes' });
  const read = app.use(recordContext);
  expect(await read('opportunity', 'deal')).toContain('Nordlight Plus (deals against it: 0 won, 1 lost); Strengths: Cheap probes');
  expect(await read('opportunity', 'deal', 'toOthers')).not.toContain('deals against it');
});

test('many deals that name a competitor at once are counted together', async () => {
  const ids = Array.from({ length: 60 }, (_, at) => `lost${at}`);
  for (const id of ids) await app.store.put('opportunity', { id, name: id, stage: 'Closed Lost' });
  const read = vi.spyOn(app.store, 'findLiteSoon');
  for (const id of ids) await app.store.patch('opportunity', id, { competition: 'Nordlight' }, { reason: 'import' });
  await expect.poll(() => app.store.get(type, 'nord')).toMatchObject({ dealsLost: 60 });
  expect(read.mock.calls.filter(([table, fields]) => table === 'opportunity' && fields.includes('competition')).length).toBeLessThan(20);
});

test('the overview offers new names, and a profile gets its pages and files', async () => {
  await app.store.patch('opportunity', 'deal', { competition: 'Norldight vs. Frostek and 3 other vendors' });
  const overview = await app.api(competitorSetup, {});
  expect(overview).toMatchObject({ types: [type], suggest: [{ name: 'Frostek', from: ['your deals'], n: 1 }], web: { can: false } });
  const canSearch = async (aiMode: string): Promise<unknown> => {
    await app.saveConfig({ aiProvider: 'openai', aiApiKey: 'own', aiMode });
    return app.api(competitorSetup, {});
  };
  expect([await canSearch('cloud'), await canSearch('local')]).toMatchObject([{ web: { can: true } }, { web: { can: false } }]);
  expect(await app.api(addCompetitor, { name: 'nord-light' })).toMatchObject({ id: 'nord', existed: true });
  const added = await app.api(addCompetitor, { name: 'the vendor', website: 'N/A' });
  expect(added).toMatchObject({ ok: true, existed: false });
  expect(app.store.get(type, (added as { id: string }).id)).not.toHaveProperty('website');
  expect(await app.api(addCompetitor, { name: 'Vendor' })).toMatchObject({ error: '“Vendor” is not a company name.' });

  expect(await app.api(readCompetitorPage, { type, id: 'nord', url: 'nordlight.example' })).toMatchObject({ title: 'Nordlight' });
  // A resource of several pages that somebody moved there stays beside it.
  const several = {
    url: 'https://nordlight.example',
    title: 'Site',
    pages: [{ url: 'a' }, { url: 'b' }],
    mode: 'one',
    stamp: '',
    readAt: '',
  };
  const [filed] = await app.store.find('document', { entityId: 'nord' });
  await app.store.patch('document', filed!.id, { web: { ...several, url: filed!.web!.url } as never });
  for (const _ of [1, 2])
    expect(await app.api(readCompetitorPage, { type, id: 'nord', url: 'nordlight.example' })).toMatchObject({ ok: true });
  expect((await app.store.find('document', { entityId: 'nord' })).map(({ web }) => web?.pages.length).toSorted()).toEqual([1, 2]);
  await app.store.remove('document', filed!.id);
  await app.store.put('company', { id: 'clinic', companyName: 'Clinic', space: 'life' });
  await app.store.put('document', {
    id: 'private',
    filename: 'Nordlight.txt',
    entityType: 'company',
    entityId: 'clinic',
    extractedText: 'Nordlight sensors for the ward.',
  });
  await app.store.put('document', {
    id: 'd1',
    filename: 'Offer.txt',
    entityType: 'company',
    entityId: 'harlow',
    extractedText: 'Nordlight offers less.',
  });
  await expect
    .poll(() => app.api(competitorSources, { type, id: 'nord' }))
    .toMatchObject({ yourFiles: [{ id: 'd1', on: 'company harlow', ownerName: 'Harlow', inName: false }] });
  expect(await app.api(attachToCompetitor, { type, id: 'nord', docIds: ['d1', 'gone'] })).toMatchObject({ attached: 1 });
  expect(await app.api(competitorSources, { type, id: 'nord' })).toMatchObject({
    docs: [
      { filename: 'Nordlight.md', linked: false, from: 'https://nordlight.example/' },
      { id: 'd1', linked: true },
    ],
    yourFiles: [],
  });
  expect(await app.api(competitorSources, { type: tableName('company'), id: 'harlow' })).toMatchObject({ error: 'Not a competitor type.' });
});
