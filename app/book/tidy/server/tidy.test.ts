import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { provide } from '#core/server/feature.ts';
import { askSelf } from '#core/server/own-route.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { updateFolder } from '#book/documents/shared/folder.ts';
import { features } from '#features.server.ts';
import {
  _tidyKind,
  applyMoves,
  deleteRule,
  saveRule,
  scanFolder,
  tidyFile,
  tidyLog,
  tidyRules,
  undoRun,
  type TidyRule,
} from '../shared/tidy.ts';
import { folderWatches, makeFolderWatches } from './watches.ts';

let app: TestApp;
beforeAll(async () => {
  app = await startTestApp([
    ...features,
    { services: [provide(folderWatches, (own) => makeFolderWatches(own, { sheets: 20, files: 20 }))] },
  ]);
  await app.saveConfig({ userEmail: 'ann@quill.example' });
  const names = ['Brightwater', 'Brightwater Labs', 'Orbo', 'Quillworks'];
  for (const [at, companyName] of names.entries())
    await app.store.put('company', { id: `co-${at}`, companyName, companyUrl: at === 3 ? 'https://shop.quill.example' : '' });
});
afterAll(() => app.close());

const home = (...parts: string[]): string => join(app.dataDir, 'home', ...parts);
function folderWith(name: string, ...files: string[]): string {
  mkdirSync(home(name), { recursive: true });
  for (const file of files) writeFileSync(home(name, file), file);
  return home(name);
}

test('a file’s kind goes by its name', () => {
  const names = ['Screenshot 2024.png', 'Capture d’écran.png', 'backup.tar.gz', 'pdf', 'README'];
  expect(names.map(_tidyKind)).toEqual(['Screenshots', 'Screenshots', 'Installers & archives', 'PDFs', 'Other']);
});

test('a scan proposes the longest account that a name holds whole', async () => {
  const path = folderWith(
    'Scan',
    'Brightwater-Labs_deck.zip',
    'Brightwaters.zip',
    'Orbo.zip',
    'Quillworks.zip',
    '.hidden',
    'a.zip.crdownload',
  );
  const { files } = await askSelf(app, scanFolder, { path });
  expect(files.map(({ dest }) => dest)).toEqual(['account:co-1', ...Array(3).fill('keep:Installers & archives')]);
  expect(await app.api(scanFolder, { path: '~/None' })).toEqual({ ok: false, error: `There is no folder at ${home('None')}.` });
});

test('a run moves what it can, overwrites nothing, and is undone once', async () => {
  const path = folderWith('Loose', 'a.zip', 'b.zip', 'c.zip', 'd.zip', 'e.zip');
  folderWith('Loose/Old', 'c.zip');
  const dests = {
    'a.zip': 'account:co-0',
    'b.zip': 'folder:',
    'c.zip': 'keep:Old',
    'd.zip': 'keep:../Out',
    'e.zip': 'Scratch',
    '../Scan/Orbo.zip': 'keep:',
    'gone.zip': 'keep:',
  };
  const run = await askSelf(app, applyMoves, { path, moves: Object.entries(dests).map(([name, dest]) => ({ name, dest })) });
  expect([run.moved, run.filed, run.folders, run.failed.length]).toEqual([
    4,
    2,
    ['Brightwater', 'Installers & archives', 'Old', 'Scratch'],
    3,
  ]);
  expect([readdirSync(home('Loose/Old')).sort(), existsSync(home('zovira/Companies/Brightwater/Archives/a.zip'))]).toEqual([
    ['c (2).zip', 'c.zip'],
    true,
  ]);

  writeFileSync(home('Loose/b.zip'), 'newer');
  rmSync(home('Loose/Scratch/e.zip'));
  expect(await app.api(undoRun, { id: run.id })).toMatchObject({ restored: 2, failed: [{ name: 'b.zip' }, { name: 'e.zip' }] });
  expect([readFileSync(home('Loose/b.zip'), 'utf8'), readFileSync(home('Loose/a.zip'), 'utf8'), app.store.count('document')]).toEqual([
    'newer',
    'a.zip',
    1,
  ]);
  expect(await app.api(undoRun, { id: run.id })).toMatchObject({ ok: false });
});

test('a file saved into a watched folder is filed by its rule, and stays where an undo puts it', async () => {
  folderWith('Inbox');
  await askSelf(app, saveRule, {
    dir: '~/Inbox',
    match: 'invoice | receipt',
    exts: '*.ZIP, .png',
    action: 'folder',
    targetName: 'Bills',
    enabled: true,
  });
  folderWith('Inbox', 'notes.zip', 'Receipt-1.txt', 'Receipt-1.zip');
  await expect
    .poll(async () => (await askSelf(app, tidyLog, {})).runs[0])
    .toMatchObject({ auto: true, what: [{ name: 'Receipt-1.zip', to: 'Bills' }] });
  await app.api(undoRun, { id: (await askSelf(app, tidyLog, {})).runs[0]!.id });
  expect([await app.api(tidyFile, { path: home('Inbox/Receipt-1.zip') }), readdirSync(home('Inbox')).length]).toEqual([
    { ok: true, filed: false },
    3,
  ]);

  writeFileSync(home('Inbox/Receipt-2.zip'), '');
  await app.api(tidyFile, { path: home('Inbox/Receipt-2.zip') });
  expect(existsSync(home('Inbox/Receipt-2.zip'))).toBe(true);

  const [bills] = await app.store.find('folder', { name: 'Bills' });
  await askSelf(app, updateFolder, { id: bills!.id, name: 'Bills 2026', kind: 'plain' });
  await expect.poll(async () => (await askSelf(app, tidyRules, {})).rules[0]?.targetName).toBe('Bills 2026');
});

test('files that come in together are filed as one run, which one undo puts back', async () => {
  folderWith('Fair');
  await askSelf(app, saveRule, { dir: '~/Fair', match: '', exts: 'zip', action: 'folder', targetName: 'Fair', enabled: true });
  const names = Array.from({ length: 60 }, (_, at) => `Card ${at}.zip`);
  folderWith('Fair', ...names);
  await expect.poll(() => readdirSync(home('Fair'))).toEqual([]);
  await expect.poll(async () => (await askSelf(app, tidyLog, {})).runs[0]).toMatchObject({ auto: true, moved: names.length });
  await app.api(undoRun, { id: (await askSelf(app, tidyLog, {})).runs[0]!.id });
  expect(readdirSync(home('Fair'))).toHaveLength(names.length);
});

test('a new file is filed without waiting for others, and one that comes soon after joins its run', async () => {
  folderWith('Mail');
  await askSelf(app, saveRule, { dir: '~/Mail', match: '', exts: 'zip', action: 'folder', targetName: 'Mail', enabled: true });
  const [clock, start] = [vi.spyOn(app, 'now'), Date.now()];
  const perRun = async (): Promise<number[]> =>
    (await askSelf(app, tidyLog, {})).runs.filter(({ dir }) => dir === home('Mail')).map(({ moved }) => moved);
  for (const [second, runs] of [
    [0, [1]],
    [1, [2]],
    [2, [3]],
    [9, [1, 3]],
  ] as const) {
    clock.mockReturnValue(start + second * 1000);
    folderWith('Mail', `${second}.zip`);
    await app.api(tidyFile, { path: home('Mail', `${second}.zip`) });
    await expect.poll(perRun).toEqual(runs);
  }
  clock.mockRestore();
});

test('a rule files on a partner as on a company', async () => {
  folderWith('Inbox');
  await app.store.put('partner', { id: 'partner-1', name: 'Orr Trading' });
  const own = { dir: '~/Inbox', match: 'terms', exts: '', enabled: true };
  await askSelf(app, saveRule, { ...own, action: 'account', targetId: 'partner-1', targetName: 'Orr Trading' });
  folderWith('Inbox', 'Terms.zip');
  await expect.poll(() => app.store.find('document', { entityId: 'partner-1' })).toMatchObject([{ entityType: 'partner' }]);
});

test('half a rule, as a record that was written by one field is, stops none of the others', async () => {
  const before = (await askSelf(app, tidyRules, {})).rules;
  await app.store.put('tidy_rule', { id: 'half', match: 'invoice' } as TidyRule);
  expect((await askSelf(app, tidyRules, {})).rules).toEqual(before);
  await askSelf(app, deleteRule, { id: 'half' });
});

test('arming keeps the watches that stay, and says why a folder has none', async () => {
  const arm = () => app.use(folderWatches)._armFolderWatches();
  await app.saveConfig({ sheetWatchDirs: ['~/Scan', ' ~/Scan', '~/Scan/Orbo.zip'], fileRules: false });
  expect(arm()).toMatchObject({
    sheets: [home('Scan')],
    files: [],
    failed: [{ error: `${home('Scan/Orbo.zip')} is a file, not a folder.` }],
  });
  expect([arm().dropped, app.lines.filter((line) => line.startsWith('[watch] sheets')).length]).toEqual([[], 1]);
});

test('a watched folder that went and came back is watched anew', async () => {
  folderWith('Stick');
  await app.saveConfig({ fileRules: true, sheetWatch: false });
  await askSelf(app, saveRule, { dir: '~/Stick', match: '', exts: 'bin', action: 'folder', targetName: 'From the stick', enabled: true });
  const arm = () => app.use(folderWatches)._armFolderWatches();
  rmSync(home('Stick'), { recursive: true });
  expect(arm().failed).toContainEqual({ kind: 'files', dir: home('Stick'), error: `There is no folder at ${home('Stick')}.` });
  folderWith('Stick');
  arm();
  folderWith('Stick', 'a.bin');
  await expect.poll(() => existsSync(home('zovira/Folders/From the stick/Other/a.bin'))).toBe(true);
});
