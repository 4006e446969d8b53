import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { askSelf } from '#core/server/own-route.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { request } from '#core/shared/route.ts';
import { features } from '#features.server.ts';
import { merges } from '#book/records/server/door.ts';
import { fileDocument as fileAttachment } from '#mail/inbox/shared/routes.ts';
import * as routes from '../shared/document.ts';
import { _SHARE_DOC_BYTES_MAX, type Filed, type Owner } from '../shared/document.ts';
import { clearFiles, fileGroup, fileGroups, recordFiles } from '../shared/files.ts';
import { createFolder, deleteFolder, updateFolder } from '../shared/folder.ts';
import { folderExpenses, priceDocument } from '../shared/receipt.ts';
import { saveVaultConfig, syncVault } from '../shared/vault.ts';
import { documentFiling, textExtraction } from './door.ts';
import { recordFolder } from './vault/answer-vault.ts';

let app: TestApp;
const [varden, dana] = [
  { entityType: 'company', entityId: 'co-1' },
  { entityType: 'contact', entityId: 'ct-1' },
];
beforeAll(async () => {
  app = await startTestApp(features);
  await app.store.put('company', { id: 'co-1', companyName: 'Varden Inc.' });
  await app.store.put('company', { id: 'co-2', companyName: 'Marsvik Seafood' });
  await app.store.put('contact', { id: 'ct-1', firstName: 'Dana', lastName: 'Ruiz', companyId: 'co-1' });
  await app.store.put('contact', { id: 'ct-2', firstName: 'Ola', lastName: 'Berg', email: 'ola@gmail.com' });
});
afterAll(() => app.close());

const home = (...parts: string[]): string => join(app.dataDir, 'home', ...parts);
const placeOf = (id: string): string => relative(home(), app.store.get('document', id)!.absPath!);
const bytesOf = async (id: string): Promise<string> => (await app.request(request(routes.documentFile, { id }).path)).text();
async function upload(owner: Owner, filename: string, text: string, more = {}): Promise<string> {
  return (await askSelf(app, routes.uploadDocument, { ...owner, filename, mimeType: '', dataB64: btoa(text), ...more })).document.id;
}
function loose(name: string, text: string): string {
  mkdirSync(dirname(home('Desktop', name)), { recursive: true });
  writeFileSync(home('Desktop', name), text);
  return home('Desktop', name);
}

test('a file on a contact lies with the company, and opens after a rename, a refile and a new root', async () => {
  const [id, second] = [await upload(dana, 'Deck.pdf', 'one'), await upload(dana, 'Deck.pdf', 'two')];
  expect([placeOf(id), placeOf(second)]).toEqual([
    'zovira/Companies/Varden Inc/PDFs/Deck.pdf',
    `zovira/Companies/Varden Inc/PDFs/Deck-${second.slice(-6)}.pdf`,
  ]);
  expect(await app.api(routes.renameDocument, { id: second, filename: 'Deck.pdf' })).toMatchObject({ ok: false });
  await app.api(routes.renameDocument, { id: second, filename: 'Invoice 7' });
  expect(app.store.get('document', second)).toMatchObject({ filename: 'Invoice 7.pdf', docCategory: 'Invoice' });

  for (const [typed, filename] of [
    ['Vertrag Weiß & Co.KG', 'Vertrag Weiß & Co.KG.pdf'],
    ['Offer v1.2', 'Offer v1.2.pdf'],
    ['Invoice 7.PDF', 'Invoice 7.PDF'],
    ['Prices.xlsx', 'Prices.xlsx'],
  ])
    expect(await app.api(routes.renameDocument, { id: second, filename: typed! })).toMatchObject({ filename });

  const paths = [placeOf(id)];
  expect(await app.api(routes.renameDocument, { id, filename: '../Offer' })).toEqual({ ok: true, filename: 'Offer.pdf', warnings: [] });
  paths.push(placeOf(id));
  const refile = () => app.api(routes.refileDocument, { docId: id, entityType: 'company', entityId: 'co-2' });
  expect([await refile(), await refile()]).toMatchObject([{ moved: true }, { moved: false }]);
  expect([placeOf(id), app.store.getLinked(id), paths.filter((path) => existsSync(home(path)))]).toEqual([
    'zovira/Companies/Marsvik Seafood/PDFs/Offer.pdf',
    ['co-2'],
    [],
  ]);

  mkdirSync(home('Docs/Companies/Marsvik Seafood/PDFs'), { recursive: true });
  writeFileSync(home('Docs/Companies/Marsvik Seafood/PDFs/Offer.pdf'), 'ONE');
  expect(await app.api(saveVaultConfig, { root: '~' })).toMatchObject({ ok: false });
  await app.api(saveVaultConfig, { root: ' ~/Docs ' });
  expect(await bytesOf(id)).toBe('one');
  expect([await app.api(syncVault, {}), await app.api(syncVault, {})]).toMatchObject([{ mirrored: 2 }, { mirrored: 2 }]);
  expect([placeOf(id), await bytesOf(id)]).toEqual([expect.stringMatching(/^Docs\/.*\/Offer-\d+\.pdf$/), 'one']);
});

test('a person’s folder bears their name, not their job', async () => {
  await app.store.put('lead', { id: 'Lead-cto00001', firstName: 'Cy', lastName: 'Dorn', title: 'CTO' });
  const id = await upload({ entityType: 'lead', entityId: 'Lead-cto00001' }, 'Plan.txt', 'one');
  expect(placeOf(id)).toContain('/Leads/Cy Dorn/');
});

test('on a disk that ignores case, a name written anew leaves the files as they are called', async () => {
  const { id: folder } = await askSelf(app, createFolder, { name: 'fairs' });
  const id = await upload({ entityType: 'folder', entityId: folder }, 'Ticket.txt', 'one');
  await app.use(textExtraction).settled();
  // Both names lead to the same folder, as on a Mac.
  const folders = home(dirname(dirname(dirname(placeOf(id)))));
  symlinkSync(join(folders, 'fairs'), join(folders, 'Fairs'));
  expect(await app.api(updateFolder, { id: folder, name: 'Fairs', kind: 'plain' })).toEqual({ ok: true, warnings: [] });
  expect([placeOf(id), await bytesOf(id)]).toEqual([expect.stringMatching(/\/Fairs\/.*\/Ticket\.txt$/), 'one']);
});

test('files lie with their account after it was renamed or merged, and are found where somebody moved them by hand', async () => {
  const [lake, pond] = ['Comp-lake0001', 'Comp-pond0001'];
  await app.store.put('company', { id: lake, companyName: 'Lake' });
  await app.store.put('company', { id: pond, companyName: 'Pond' });
  await app.store.put('contact', { id: 'Cont-lake0001', firstName: 'Ida', companyId: lake, company: 'Lake' });
  const own = await upload({ entityType: 'company', entityId: lake }, 'Plan.txt', 'one');
  const hers = await upload({ entityType: 'contact', entityId: 'Cont-lake0001' }, 'Plan.txt', 'two');
  const folders = (): string[] => [own, hers].map((id) => dirname(placeOf(id)).split('/').at(-2)!);
  await app.store.patch('company', lake, { companyName: 'Great Lake' });
  await expect.poll(folders).toEqual(['Great Lake', 'Great Lake']);
  await app.use(merges).merge({ type: 'company', keepId: pond, mergeIds: [lake] });
  await expect.poll(folders).toEqual(['Pond', 'Pond']);
  expect(await Promise.all([own, hers].map(bytesOf))).toEqual(['one', 'two']);

  await app.use(textExtraction).settled();
  const path = home(placeOf(own));
  mkdirSync(join(dirname(path), 'Signed'));
  renameSync(path, join(dirname(path), 'Signed', 'Plan, signed.txt'));
  // An old zip leaves folders with names that are no text, and can't be opened by them.
  if (process.platform === 'linux') mkdirSync(Buffer.concat([Buffer.from(`${dirname(path)}/M`), Buffer.from([0xfc])]));
  expect([await bytesOf(own), placeOf(own)]).toEqual(['one', expect.stringMatching(/Signed.Plan, signed\.txt$/)]);
  expect(app.store.get('document', own)?.filename).toBe('Plan, signed.txt');
});

test('the text of a file is that which another program has written since', async () => {
  const id = await upload(varden, 'Prices.txt', 'forty');
  await app.use(textExtraction).settled();
  writeFileSync(home(placeOf(id)), 'ninety-nine');
  await app.api(recordFiles, { id: 'co-1', type: 'company' });
  await expect.poll(() => app.store.get('document', id)).toMatchObject({ extractedText: 'ninety-nine', size: 11 });
});

test('a file keeps its ending however long its name is, and letters that a Mac took apart are whole again', async () => {
  const names = [`${'Terms '.repeat(40)}.pdf`, `${'見積書'.repeat(40)}.pdf`, 'Übersicht.pdf'.normalize('NFD')];
  const ids = await Promise.all(names.map((name, at) => upload(varden, name, `${at}`)));
  expect(ids.map((id) => app.store.get('document', id)!.filename)).toEqual([
    expect.stringMatching(/^Terms .{190}\.pdf$/),
    expect.stringMatching(/^見積書.*\.pdf$/),
    'Übersicht.pdf',
  ]);
  expect(ids.map(placeOf).filter((path) => existsSync(home(path)) && path.includes('/PDFs/'))).toHaveLength(3);
});

test('a path from outside moves only a loose file', async () => {
  const byPath = (sourcePath: string) => app.api(routes.fileByPath, { ...varden, filename: 'a.bin', mimeType: '', sourcePath });
  const source = loose('a.bin', 'a');
  const { document } = (await byPath(source)) as Filed;
  expect([existsSync(source), await bytesOf(document.id)]).toEqual([false, 'a']);
  expect([(await byPath(document.absPath!)).ok, await bytesOf(document.id)]).toEqual([true, 'a']);
  expect([(await byPath(app.store.path)).ok, (await byPath(source)).ok, existsSync(app.store.path)]).toEqual([false, false, true]);
  expect(await byPath(dirname(source))).toEqual({ ok: false, error: 'This is a folder. Add the files that are in it.' });

  const [same, other] = [loose('same.bin', 'sent'), loose('other.bin', 'kept')];
  for (const sourcePath of [same, other]) await upload(varden, 'b.bin', 'sent', { sourcePath });
  expect([existsSync(same), existsSync(other)]).toEqual([false, true]);
});

test('bytes that a record has already are kept once, and outlive their twin', async () => {
  const { path } = request({ ...routes.fileDocument, method: 'GET' }, { ...varden, filename: 'twin.txt', mimeType: '' });
  const stream = async () => (await (await app.request(path, { method: 'PUT', body: 'same' })).json()) as Filed;
  const [first, second, third] = [await stream(), await stream(), await stream()];
  expect([first.reused, second.reused]).toEqual([undefined, true]);
  await app.api(routes.removeDocument, { id: second.document.id });
  await app.api(routes.saveText, { id: third.document.id, text: 'changed' });
  expect([await bytesOf(first.document.id), await bytesOf(third.document.id)]).toEqual(['same', 'changed']);
});

test('a text that another program changed meanwhile is not written over without a word', async () => {
  const id = await upload(varden, 'Minutes.txt', 'Dock 2');
  const shown = await app.request(request(routes.documentFile, { id, inline: 1 }).path);
  const sent = { id, text: 'Dock 4', since: shown.headers.get('etag')! };
  writeFileSync(home(placeOf(id)), 'Dock 3, by phone');
  expect([await app.api(routes.saveText, sent), await bytesOf(id)]).toMatchObject([{ ok: false, isNewer: true }, 'Dock 3, by phone']);
  expect([(await app.api(routes.saveText, { id, text: 'Dock 4' })).ok, await bytesOf(id)]).toEqual([true, 'Dock 4']);
});

test('a table from a spreadsheet program is one that it can read again after its text was changed here', async () => {
  const [latin, plain] = [await upload(varden, 'Towns.csv', 'Town\r\nK\xf6ln'), await upload(varden, 'Plain.csv', 'Town\nBonn')];
  for (const id of [latin, plain]) await app.api(routes.saveText, { id, text: 'Town\nKöln, Bonn' });
  const written = [latin, plain].map((id) => readFileSync(home(placeOf(id)), 'utf8'));
  expect(written).toEqual(['\ufeffTown\r\nKöln, Bonn', 'Town\nKöln, Bonn']);
});

test('lists borrow from related records, carry no text and keep a cleared category', async () => {
  const docId = await upload(varden, 'NDA.txt', 'secret words');
  await app.api(routes.setCategory, { docId, category: '' });
  await app.use(textExtraction).settled();
  const { documents } = await askSelf(app, routes.listDocuments, { ...dana, includeRelated: true });
  expect(documents.find(({ id }) => id === docId)).toMatchObject({
    _relation: 'company',
    _relationName: 'Varden Inc.',
    docCategory: '',
    textLength: 12,
  });
  expect(JSON.stringify(documents)).not.toContain('secret words');

  await app.store.put('partner', { id: 'fitter', name: 'Fitter' });
  await app.store.put('contact', { id: 'bo', firstName: 'Bo', partnerId: 'fitter' });
  const price = await upload({ entityType: 'partner', entityId: 'fitter' }, 'Prices.txt', '40');
  const ofBo = { entityType: 'contact', entityId: 'bo', includeRelated: true };
  expect(await app.api(routes.listDocuments, ofBo)).toMatchObject({
    documents: [{ id: price, _relation: 'partner', _relationName: 'Fitter' }],
  });

  // What belongs to the account lends too, and a list that the account is on doesn't.
  const [project, list] = [tableName('project'), tableName('list')];
  await app.store.put(project, { id: 'roll-out', name: 'Roll-out', companyId: 'fitter' });
  await app.store.put(list, { id: 'fair', name: 'Fair' });
  for (const id of ['roll-out', 'fair']) await app.store.link(id, 'fitter');
  const protocol = await upload({ entityType: 'project', entityId: 'roll-out' }, 'Protocol.txt', 'Live');
  await upload({ entityType: 'list', entityId: 'fair' }, 'Hall.txt', 'Hall 4');
  const ofFitter = await askSelf(app, routes.listDocuments, { entityType: 'partner', entityId: 'fitter', includeRelated: true });
  expect(ofFitter.documents.map(({ id, _relationName }) => [id, _relationName])).toEqual([
    [price, undefined],
    [protocol, 'Roll-out'],
  ]);
});

test('a partner’s files are those of its people and deals too, but not of what it sold to a company', async () => {
  await app.store.put('partner', { id: 'mill', name: 'Mill' });
  await app.store.put('contact', { id: 'ada', firstName: 'Ada', partnerId: 'mill' });
  await app.store.put('opportunity', { id: 'own-use', name: 'Own use', partnerId: 'mill' });
  await app.store.put('opportunity', { id: 'sold-on', name: 'Sold on', partnerId: 'mill', companyId: 'co-2' });
  await upload({ entityType: 'contact', entityId: 'ada' }, 'Badge.txt', 'Ada');
  await upload({ entityType: 'opportunity', entityId: 'own-use' }, 'Quote.txt', '40');
  await upload({ entityType: 'opportunity', entityId: 'sold-on' }, 'Terms.txt', '30 days');
  const names = (files: { name: string }[]): string[] => files.map(({ name }) => name).sort();
  expect(names((await askSelf(app, recordFiles, { type: 'partner', id: 'mill' })).files)).toEqual(['Badge.txt', 'Quote.txt']);
  expect(names((await askSelf(app, fileGroup, { key: 'c:mill' })).group.files)).toEqual(['Badge.txt', 'Quote.txt']);
});

test('companies are suggested by a file’s name and by its text', async () => {
  const docId = await upload(dana, 'varden_notes.txt', 'Marsvik Seafood asked. Marsviks did not.');
  expect(await app.api(routes.suggestCompany, { docId })).toMatchObject({
    suggestions: [
      { companyId: 'co-1', score: 8 },
      { companyId: 'co-2', score: 4 },
    ],
  });
  await app.store.put('company', { id: 'kai', companyName: 'Berger Logistik GmbH & Co. KG' });
  await app.store.put('company', { id: 'bay', companyName: 'Harlow Group' });
  await app.store.put('company', { id: 'own', companyName: 'Quillworks Ltd' });
  await app.saveConfig({ orgName: 'Quillworks' });
  const { suggestions } = await askSelf(app, routes.suggestByName, { filename: 'Harlow, Berger_Logistik Angebot Quillworks.pdf' });
  expect(suggestions.map(({ companyId }) => companyId)).toEqual(['kai', 'bay']);
});

test('a shared document becomes one of the room, unless it is too large', async () => {
  const share = (bytes: number) =>
    app
      .use(documentFiling)
      ._shareMaterializeDocNode(
        { entityType: 'document', payload: { id: 'theirs', filename: 'a.zip', data: Buffer.alloc(bytes).toString('base64') } },
        'room-1',
      );
  expect((await share(3)).payload).toMatchObject({ sharedFromId: 'theirs', size: 3 });
  expect((await share(_SHARE_DOC_BYTES_MAX + 1025)).payload).toEqual({ id: 'theirs', filename: 'a.zip' });
});

test('an expense folder adds up its receipts, takes its files along, and leaves them when it goes', async () => {
  const { id } = await askSelf(app, createFolder, { name: 'Trips', kind: 'expense' });
  const folder = { entityType: 'folder', entityId: id };
  const [read, typed] = [
    await upload(folder, 'a.txt', 'Page 1 of 2\nHarbor Inn\n3/7/2024\nSubtotal 90.00\nTotal $1,204.50'),
    await upload(folder, 'b.bin', 'x'),
  ];
  await app.use(textExtraction).settled();
  expect(await app.api(priceDocument, { docId: typed, amount: 'some' })).toMatchObject({ ok: false });
  await app.api(priceDocument, { docId: typed, amount: '$20' });
  const abroad = await upload(folder, 'c.txt', 'Cafe Lune\nTotal EUR 18,00');
  await app.use(textExtraction).settled();
  expect(await app.api(folderExpenses, { id })).toMatchObject({ totals: { USD: 1224.5, EUR: 18 } });
  await app.api(priceDocument, { docId: abroad, amount: '20' });
  expect(await app.api(folderExpenses, { id })).toMatchObject({
    totals: { USD: 1224.5, EUR: 20 },
    rows: { [abroad]: { currency: 'EUR' } },
  });
  await app.api(routes.refileDocument, { docId: abroad, ...varden });
  expect(await app.api(folderExpenses, { id })).toMatchObject({
    total: 1224.5,
    rows: { [read]: { payee: 'Harbor Inn', date: '2024-03-07' } },
  });
  await app.api(routes.refileDocument, { docId: typed, ...varden });
  expect(await app.api(folderExpenses, { id })).toMatchObject({ total: 1204.5 });

  expect(await app.api(updateFolder, { id, name: 'Travel', kind: 'expense' })).toEqual({ ok: true, warnings: [] });
  expect(placeOf(read)).toMatch(/Folders\/Travel\/Text\/a.txt$/);
  expect(await app.api(deleteFolder, { id })).toEqual({ ok: true, keptFiles: 1 });
  expect(await app.api(fileGroup, { key: '__un__' })).toMatchObject({
    group: { files: expect.arrayContaining([expect.objectContaining({ docId: read })]) },
  });
});

test('attachments stand under their person, are filed once, and their documents outlive a clearing', async () => {
  const attMeta = [
    { name: 'logo.png', mime: 'image/png', size: 4, inline: true },
    ...['a.txt', 'b.txt'].map((name) => ({ name, mime: 'text/plain', size: 4, inline: false })),
  ];
  await app.store.put('email', {
    id: 'm1',
    from: 'Ola <OLA@gmail.com>',
    date: '2026-03-02',
    attMeta,
    attachments: attMeta.map((file) => ({ ...file, b64: btoa(file.name) })),
  });
  expect(await app.api(fileGroup, { key: 'r:contact:ct-2' })).toMatchObject({
    group: { name: 'Ola Berg', files: [{ idx: 1, group: 'record' }, { idx: 2 }] },
  });

  const file = () => app.api(fileAttachment, { emailId: 'm1', idx: 1, companyId: 'co-2' });
  expect(await Promise.all([file(), file()])).toMatchObject([{ already: false }, { already: true }]);
  expect(await app.api(clearFiles, { all: true })).toEqual({ ok: true, cleared: 3 });
  const { group } = await askSelf(app, fileGroup, { key: 'c:co-2' });
  const filed = group.files.filter(({ emailId }) => emailId);
  expect([filed.length, readFileSync(home(placeOf(filed[0]!.docId!)), 'utf8')]).toEqual([1, 'a.txt']);
  expect((await askSelf(app, fileGroups, {})).groups.map(({ key }) => key)).not.toContain('r:contact:ct-2');
});

test('what was sent is listed once, though the mailbox keeps a copy of the mail, and a draft’s files not at all', async () => {
  await app.store.put('company', { id: 'co-3', companyName: 'Kelo Engineering' });
  const file = (name: string): object => ({ name, mime: 'text/plain', size: 4, b64: btoa(name) });
  const mail = { companyId: 'co-3', date: '2026-03-02', messageId: '<plan@quill>', attachments: [file('plan.txt'), file('list.txt')] };
  const attMeta = mail.attachments.map((one) => ({ ...one, inline: false }));
  await app.store.put('email_send', { ...mail, id: 'went', status: 'sent' } as never);
  await app.store.put('email', { ...mail, id: 'copy', dir: 'out', attMeta } as never);
  await app.store.put('email_send', { ...mail, id: 'begun', messageId: '', status: 'pending', kind: 'user_draft' } as never);
  const names = async (): Promise<unknown[]> =>
    (await askSelf(app, fileGroup, { key: 'c:co-3' })).group.files.map(({ name, filed = false }) => [name, filed]);
  expect(await names()).toEqual([
    ['plan.txt', false],
    ['list.txt', false],
  ]);
  await app.api(fileAttachment, { emailId: 'copy', idx: 1, companyId: 'co-3' });
  expect(await names()).toEqual([
    ['plan.txt', false],
    ['list.txt', true],
  ]);
});

test('each mode lists the files of its side', async () => {
  await app.saveConfig({ gmailEmail: 'me@mywork.example', extraInboxes: [{ email: 'me@gmail.com' }] as never });
  await app.store.put('company', { id: 'co-vet', companyName: 'Vet', space: 'life' });
  await upload({ entityType: 'company', entityId: 'co-vet' }, 'Xray.pdf', 'x');
  const attMeta = [{ name: 'own.pdf', mime: 'application/pdf', size: 4, inline: false }];
  await app.store.put('email', { id: 'm-own', from: 'bo@elsewhere.example', date: '2026-03-02', accountEmail: 'me@gmail.com', attMeta });
  const listed = async (mode: string): Promise<boolean[]> => {
    const { groups, total } = await askSelf(app, fileGroups, { mode });
    expect(total).toBe(groups.reduce((sum, { count }) => sum + count, 0));
    const loose = await app.api(fileGroup, { key: '__un__', mode });
    const keys = groups.map(({ key }) => key);
    return [
      keys.includes('c:co-vet'),
      keys.includes('c:co-2'),
      'group' in loose && loose.group.files.some(({ name }) => name === 'own.pdf'),
    ];
  };
  expect([await listed('work'), await listed('life')]).toEqual([
    [false, true, false],
    [true, false, true],
  ]);
});

test('files are found again after their whole folder was moved by hand, once the settings name its new place', async () => {
  const id = await upload(varden, 'Moved.txt', 'kept');
  const root = placeOf(id).split('/')[0]!;
  renameSync(home(root), home('Elsewhere'));
  expect(await bytesOf(id)).toContain('no longer on this computer');
  await app.api(saveVaultConfig, { root: '~/Elsewhere' });
  expect(await bytesOf(id)).toBe('kept');
  await app.api(syncVault, {});
  expect([placeOf(id), await bytesOf(id)]).toEqual(['Elsewhere/Companies/Varden Inc/Text/Moved.txt', 'kept']);
});

test('a file opens at every moment of its move, and its record stays with one that can’t leave', async () => {
  const id = await upload(varden, 'Terms.txt', 'thirty days');
  const { patch } = app.store;
  const seen: string[] = [];
  const writes = vi.spyOn(app.store, 'patch').mockImplementation(async (...given) => {
    seen.push(await bytesOf(id));
    const written = await patch(...given);
    seen.push(await bytesOf(id));
    return written;
  });
  await app.api(routes.renameDocument, { id, filename: 'Conditions.txt' });
  expect([new Set(seen), placeOf(id)]).toEqual([new Set(['thirty days']), expect.stringMatching(/Conditions\.txt$/)]);

  const { absPath = '' } = app.store.get('document', id) ?? {};
  writes.mockImplementation((...given) => {
    writes.mockRestore();
    rmSync(absPath);
    mkdirSync(absPath);
    return patch(...given);
  });
  await app.api(routes.renameDocument, { id, filename: 'Agreement.txt' }).catch(() => {});
  expect([app.store.get('document', id), existsSync(join(dirname(absPath), 'Agreement.txt'))]).toMatchObject([
    { filename: 'Conditions.txt', absPath },
    false,
  ]);
});

test('a report that is made again on the same day goes by a name of its own', async () => {
  const names: (string | undefined)[] = [];
  for (const text of ['one', 'two', 'three'])
    names.push((await app.use(documentFiling).fileInFolder('Reviews', 'Q3: 2026-10-02.pdf', '', Buffer.from(text))).filename);
  expect(names).toEqual(['Q3 2026-10-02.pdf', 'Q3 2026-10-02 2.pdf', 'Q3 2026-10-02 3.pdf']);
});

test('the folder of an account is shown where somebody renamed it by hand', async () => {
  const owner = { entityType: 'company', entityId: 'co-9' };
  await app.store.put('company', { id: 'co-9', companyName: 'Tarn Ice' });
  await upload(owner, 'Terms.txt', 'Ice by noon');
  const folder = await recordFolder(app, owner);
  expect(folder).toMatch(/Tarn Ice$/);
  renameSync(folder, `${folder} (old)`);
  await expect.poll(() => recordFolder(app, owner)).toBe(`${folder} (old)`);
});

test('a new file goes to the folder that somebody renamed by hand, but never among another account’s', async () => {
  const folderOf = (id: string): string => dirname(placeOf(id)).split('/').at(-2)!;
  const fileFor = (entityId: string, name: string): Promise<string> => upload({ entityType: 'company', entityId }, name, name);
  for (const [id, companyName] of [
    ['co-11', 'Elm Dairy'],
    ['co-12', 'Oak Dairy'],
  ] as const)
    await app.store.put('company', { id, companyName });
  await app.store.put('contact', { id: 'ct-11', firstName: 'Ida', companyId: 'co-11', company: 'Elm Dairy' });
  const first = await fileFor('co-11', 'Terms of elm.txt');
  const folder = home(dirname(dirname(placeOf(first))));
  renameSync(folder, `${folder} (VIP)`);
  await expect.poll(() => recordFolder(app, { entityType: 'company', entityId: 'co-11' })).toMatch(/VIP/);
  expect(folderOf(await fileFor('co-11', 'Offer for elm.txt'))).toBe('Elm Dairy (VIP)');
  expect(folderOf(await upload({ entityType: 'contact', entityId: 'ct-11' }, 'Badge.txt', 'Ida'))).toBe('Elm Dairy (VIP)');

  const plan = await fileFor('co-12', 'Plan of oak.txt');
  renameSync(home(placeOf(plan)), join(`${folder} (VIP)`, 'Plan of oak.txt'));
  rmSync(home(dirname(dirname(placeOf(plan)))), { recursive: true });
  await expect.poll(() => recordFolder(app, { entityType: 'company', entityId: 'co-12' })).toMatch(/VIP/);
  expect(folderOf(await fileFor('co-12', 'Offer for oak.txt'))).toBe('Oak Dairy');
});
