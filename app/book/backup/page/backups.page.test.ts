import { expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { settingsCards } from '#core/page/settings-cards.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const settings = {
  ok: true,
  backupSchedule: 'off',
  backupEveryDays: 3,
  backupKeep: 10,
  synced: { paired: false },
  backupLastAt: '',
  backupLastPath: '',
  backupDir: '/b',
  besides: ['/Users/ann/zovira', '/d/receipts'],
};
const { asked, answers } = serve({
  '/api/backup/settings': settings,
  '/api/backup/snapshots': { ok: true, folder: '/b', snapshots: [{ name: 'zovira-snapshot-1.zip', at: 1, bytes: 2048 }] },
  '/api/backup/restore': { ok: true, staged: true, dbBytes: 4096, configRestored: false },
});
await import('./index.ts');
await settingsCards()[0]?.open(document.body.appendChild(document.createElement('div')));
const input = (id: string): HTMLInputElement => document.getElementById(id) as HTMLInputElement;

test('the card names the folders of the files that no snapshot holds', () => {
  expect(document.body.textContent).toContain('back up /Users/ann/zovira and /d/receipts too');
});

test('the schedule is saved as it is chosen, with the usual figures in place of empty ones', async () => {
  expect(input('bkSchedStatus').textContent).toContain('Automatic backups are off.');
  answers['POST /api/backup/settings'] = { ...settings, backupSchedule: 'everyN' };
  Object.assign(input('bkSchedule'), { value: 'everyN' });
  Object.assign(input('bkEveryDays'), { value: '0' });
  Object.assign(input('bkKeep'), { value: '' });
  await on._bkSaveSchedule();
  expect(asked.at(-1)?.body).toEqual({ schedule: 'everyN' });
  expect([input('bkEveryDays').value, input('bkKeep').value]).toEqual(['3', '10']);
  expect([input('bkEveryDays').checkVisibility(), input('bkSchedStatus').textContent]).toEqual([
    true,
    'On — first backup runs shortly → /b.',
  ]);
});

test('what the schedule does shows by itself', async () => {
  // The organization may want none here: then no schedule says that it is on.
  answers['/api/backup/settings'] = { ...settings, backupSchedule: 'daily', blocked: 'Kept elsewhere.' };
  on.onEvent({ type: 'backup_tried' });
  await expect.poll(() => input('bkSchedStatus').textContent).toBe('Kept elsewhere. None is made here.');
  answers['/api/backup/settings'] = { ...settings, backupSchedule: 'daily', trouble: 'The disk is full.' };
  on.onEvent({ type: 'backup_tried' });
  await expect.poll(() => input('bkSchedStatus').textContent).toContain('The last try failed: The disk is full.');
});

test('a chosen file is restored once the user says yes, without the settings where these are not wanted', async () => {
  const choose = async (answer: 'Cancel' | 'Stage restore'): Promise<void> => {
    const files = new DataTransfer();
    files.items.add(new File(['zip'], 'zovira-snapshot-2.zip'));
    input('bkRestoreFile').files = files.files;
    const restored = on._bkRestore();
    [...document.querySelectorAll<HTMLElement>('#confirmModal button')].find(({ textContent }) => textContent === answer)?.click();
    await restored;
  };
  await choose('Cancel');
  expect(asked.some(({ path }) => path === '/api/backup/restore')).toBe(false);
  input('bkRestoreCfg').checked = false;
  await choose('Stage restore');
  expect(asked.at(-1)).toMatchObject({ path: '/api/backup/restore', body: expect.any(File) });
  expect([asked.at(-1)?.query.get('includeConfig'), input('bkRestoreStatus').textContent]).toEqual([
    'false',
    'Restore staged (4 KB). Quit zovira and start it again to complete.',
  ]);
});

test('who moves to another computer is told to quit the old one, so that no scheduled mail goes twice', async () => {
  const unpacked = Promise.withResolvers<object>();
  answers['/api/backup/restore-file'] = () => unpacked.promise;
  const restored = on._bkRestoreFile('zovira-snapshot-1.zip');
  [...document.querySelectorAll<HTMLElement>('#confirmModal button')].find(({ textContent }) => textContent === 'Restore')?.click();
  // To unpack a large one takes minutes.
  await expect.poll(() => input('bkStatus').textContent).toBe('Reading the snapshot…');
  unpacked.resolve({ ok: true, staged: true, dbBytes: 4096, configRestored: true, keyStaged: true });
  await restored;
  expect(input('bkStatus').textContent).toBe('');
  expect([...document.querySelectorAll('.toast')].at(-1)?.textContent).toContain('quit it there');
});

test('a backup made by hand is one, however often it is pressed, and the last that the card names', async () => {
  answers['/api/backup/snapshot'] = { ok: true, path: '/b/zovira-snapshot-3.zip', bytes: 2048 };
  answers['/api/backup/settings'] = { ...settings, backupSchedule: 'daily', backupLastAt: '2026-09-01T08:00:00Z' };
  await Promise.all([on._bkToFolder(), on._bkToFolder()]);
  expect(asked.filter(({ path }) => path === '/api/backup/snapshot')).toHaveLength(1);
  expect([input('bkSchedule').value, input('bkSchedStatus').textContent]).toEqual([
    'daily',
    expect.stringMatching(/^Last backup: .*2026.* · keeping 10 → \/b$/),
  ]);
});

test('the notice of a restore that waits goes with the restart that completes it', async () => {
  answers['/api/backup/restore-pending'] = { ok: true, staged: true };
  await import('./second-half.ts');
  const notice = (): Element | undefined =>
    [...document.querySelectorAll('.toast')].find((one) => one.textContent.includes('A restore is waiting'));
  // The window that began it was told already, and hears of it once.
  const toldBefore = document.querySelector('#restoreStaged')!;
  expect(toldBefore.textContent).toContain('Restore staged');
  const { showStagedNotice } = await import('./staged-notice.ts');
  await showStagedNotice();
  expect([notice(), toldBefore.isConnected]).toEqual([undefined, true]);
  toldBefore.remove();
  on.onEvent({ type: 'restore_staged' } as never);
  await expect.poll(notice).toBeTruthy();
  input('bkRestoreStatus').textContent = 'Restore staged. Quit zovira and start it again to complete.';
  answers['/api/backup/restore-pending'] = { ok: true, staged: false };
  on._zvDataChanged({ '*': 1 });
  await expect.poll(notice).toBeUndefined();
  expect(input('bkRestoreStatus').textContent).toBe('');

  answers['/api/backup/restore-pending'] = { ok: true, staged: false, missing: true };
  await showStagedNotice();
  expect(document.querySelector('#bookMissing')?.textContent).toMatch(/Your records are missing[^]*Backups/);
});

test('an automatic backup that failed is told of once, until one is made', async () => {
  const notice = (): string | undefined => document.querySelector('#backupFailed:not(.out)')?.textContent.replace(/\s+/g, ' ');
  const tried = (trouble: string): void => {
    answers['/api/backup/settings'] = { ...settings, backupSchedule: 'daily', trouble };
    on.onEvent({ type: 'backup_tried' });
  };
  tried('The disk is full.');
  await expect.poll(notice).toContain('The automatic backup failed The disk is full. Backups');
  on.dismissToast('backupFailed', 'user');
  const read = asked.length;
  tried('The disk is full.');
  await expect.poll(() => asked.length).toBeGreaterThan(read);
  expect(notice()).toBeUndefined();
  tried('The disk is not there.');
  await expect.poll(notice).toContain('The disk is not there.');
  tried('');
  await expect.poll(notice).toBeUndefined();
});
