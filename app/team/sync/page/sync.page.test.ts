import { afterEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { serve } from '#core/page/testing.ts';

const members = ['inst_b', 'inst_c'].map((installId) => ({ installId, name: installId, email: '', admin: false, me: false }));
const status = { ok: true, paired: true, hub: false, hubFields: ['territory'], purged: null, offers: 0, members, follows: null };
const served = serve({ '/api/recsync/status': status });
const toasts: { title: string; msg?: string }[] = [];
Object.assign(on, { showToast: (toast: (typeof toasts)[number]) => toasts.push(toast) });
await import('./second-half.ts');
const { openSharedRecords } = await import('./settings/card.ts');

afterEach(() => {
  document.body.replaceChildren();
  toasts.length = 0;
});
let made = 0;
async function chipFor(reach: object): Promise<string | undefined> {
  served.answers['/api/teamsync/share'] = { ok: true, paired: true, keptOff: false, audience: ['x'], labels: [], sharedBy: null, ...reach };
  document.body.innerHTML = on._rsShareChipHtml('company', `c${(made += 1)}`).text;
  const chip = document.querySelector('button');
  await vi.waitFor(() => expect(chip?.isConnected && chip.textContent).not.toBe('⇄ Shared with …'));
  return chip?.textContent ?? undefined;
}

test('a chip names whom a record reaches, three of them at most', async () => {
  expect(await chipFor({ audience: 'org' })).toBe('⇄ Shared with everyone');
  expect(await chipFor({ keptOff: true })).toBe('⇄ Only you');
  expect(await chipFor({ labels: ['Ann', 'Ben', 'Cy', 'Dee'] })).toBe('⇄ Shared with Ann, Ben, Cy +1');
  expect(await chipFor({ labels: [] })).toBe('⇄ Shared with nobody yet');
  expect(await chipFor({ labels: ['Ann', 'Ben', 'Cy'], sharedBy: { label: 'Ann' } })).toBe('⇄ From Ann · with Ben, Cy');
  // A read that fails does not leave it saying "Shared with …".
  expect(await chipFor({ ok: false, error: 'The database is locked.' })).toBe('⇄ Who has it could not be read');
});

test('who may get a record is asked at once, also while the network hangs; who has joined since is added', async () => {
  await on._rsBootStatus();
  await chipFor({ audience: ['inst_b'] });
  const told = Promise.withResolvers<object>();
  served.answers['/api/recsync/status'] = () => told.promise;
  const opened = on._rsSharePop(document.querySelector('button')!);
  const names = (): string[] => [...document.querySelectorAll<HTMLInputElement>('[name=who]')].map(({ value }) => value);
  await vi.waitFor(() => expect(names()).toEqual(['inst_b', 'inst_c']));
  document.querySelector<HTMLInputElement>('[value=inst_c]')!.click();
  told.resolve({ ...status, members: [...members, { ...members[0]!, installId: 'inst_d' }] });
  await opened;
  expect(names()).toEqual(['inst_b', 'inst_c', 'inst_d']);
  expect(document.querySelectorAll('[name=who]:checked').length).toBe(2);
  served.answers['/api/recsync/status'] = status;
});

test('a colleague with two computers is one person, and two of one name bear their addresses', async () => {
  const people = ['ben@quill.example', 'ben@quill.example', 'ben@nib.example'].map((email, at) => ({
    ...members[0]!,
    installId: `inst_${at}`,
    name: 'Ben',
    email,
  }));
  served.answers['/api/recsync/status'] = { ...status, members: people };
  served.answers['/api/teamsync/share'] = { ok: true, paired: true, keptOff: false, audience: 'org', labels: [], sharedBy: null };
  await on._rsBootStatus();
  await chipFor({ audience: 'org' });
  await on._rsSharePop(document.querySelector('button')!);
  const ticks = [...document.querySelectorAll<HTMLInputElement>('[name=who]')];
  expect(ticks.map(({ labels }) => labels?.[0]?.textContent.trim())).toEqual(['Ben (ben@quill.example)', 'Ben (ben@nib.example)']);
  ticks[0]!.click();
  await on._rsShareSave(document.querySelector('.rs-pop .btn')!, 'company', 'c');
  expect(served.asked.findLast(({ path, body }) => path === '/api/teamsync/share' && body)?.body).toMatchObject({
    shareWith: ['inst_0', 'inst_1'],
  });
  served.answers['/api/recsync/config'] = { ok: true };
  await on._rsFollowToggle('inst_0', false, document.body.appendChild(document.createElement('button')));
  expect(served.asked.findLast(({ path }) => path === '/api/recsync/config')?.body).toEqual({ follows: ['inst_2'] });
  served.answers['/api/recsync/status'] = status;
});

test('an account that goes to the user’s circle says so, and not who is in that for now', async () => {
  await on._rsBootStatus();
  await chipFor({ audience: ['inst_b'], isForCircle: true, labels: ['Ben'] });
  await on._rsSharePop(document.querySelector('button')!);
  expect(document.querySelector<HTMLInputElement>('[name=reach]:checked')?.value).toBe('circle');
});

test('not to follow one of all follows the others, and to follow the last one follows everyone', async () => {
  const sent = (): unknown => served.asked.findLast(({ path }) => path === '/api/recsync/config')?.body;
  served.answers['/api/recsync/config'] = { ok: true };
  const pill = (): HTMLButtonElement => {
    document.body.innerHTML = '<button data-name="Ben"></button>';
    return document.querySelector('button')!;
  };
  await on._rsFollowToggle('inst_b', false, pill());
  expect([sent(), document.body.textContent.trim()]).toEqual([{ follows: ['inst_c'] }, 'Ben · follow']);
  served.answers['/api/recsync/status'] = { ...status, follows: ['inst_c'] };
  await on._rsFollowToggle('inst_b', true, pill());
  expect(sent()).toEqual({ follows: 'all' });
  served.answers['/api/recsync/config'] = { ok: false, error: 'The disk is full.' };
  await on._rsFollowToggle('inst_b', false, pill());
  expect([toasts.at(-1)?.msg, document.body.textContent]).toEqual(['The disk is full.', '']);
});

test('an empty list offers what colleagues have only to who has joined them and does not share yet', async () => {
  const offered = async (standing: object): Promise<string | undefined> => {
    served.answers['/api/recsync/status'] = { ...status, ...standing };
    document.body.innerHTML = '<team-records type="company"></team-records>';
    await document.querySelector<HTMLElement & { connectedCallback(): Promise<void> }>('team-records')!.connectedCallback();
    return document.querySelector('button')?.textContent;
  };
  expect(await offered({ enabled: true })).toBeUndefined();
  expect(await offered({ enabled: false, paired: false })).toBeUndefined();
  expect(await offered({ enabled: false })).toBe('Share records with my team');
});

test('a field of the hub can’t be typed in; a purge is told once; an install without a team has no chips', async () => {
  document.body.innerHTML = '<input name="territory"><select data-field="territory"></select><input name="city">';
  const purged = { at: '2026-01-02', from: 'org-1', reason: 'Removed from Quill', records: 1 };
  served.answers['/api/recsync/status'] = { ...status, purged };
  await on._rsBootStatus();
  const [territory, choice, city] = document.querySelectorAll<HTMLInputElement>('input, select');
  expect([territory?.readOnly, choice?.disabled, city?.readOnly]).toEqual([true, true, false]);
  expect(on._rsDeletionNote()).toBe('Colleagues who have it lose it too.');

  document.body.innerHTML =
    '<label class="condition"><input data-field="territory"></label><p data-field="territory"><input class="cell-edit"></p>';
  const [filter, cell] = document.querySelectorAll('input');
  cell?.focus();
  expect([filter?.readOnly, cell?.readOnly]).toEqual([false, true]);
  await on._rsBootStatus();
  expect(toasts.map(({ title }) => title)).toEqual(['Removed from Quill']);
  served.answers['/api/recsync/status'] = { ...status, paired: false };
  document.body.innerHTML = on._rsShareChipHtml('company', 'c1').text;
  await on._rsBootStatus();
  expect([document.querySelector('button'), on._rsShareChipHtml('company', 'c1').text, on._rsDeletionNote()]).toEqual([null, '', '']);
});

test('the list in which several things are ticked stays open after each', async () => {
  const types = [{ type: 'lead', label: 'Leads', count: 3, send: true, recv: true, core: true }];
  const more = {
    enabled: true,
    types,
    circle: [],
    defaultAud: 'org',
    teams: {},
    state: { lastPush: '', lastPull: '' },
    pending: 0,
    keptOff: 0,
  };
  served.answers['/api/recsync/status'] = { ...status, ...more };
  served.answers['/api/recsync/config'] = { ok: true };
  served.answers['/api/org/share-default'] = { ok: true, paired: true, share: 'own' };
  served.answers['/api/recsync/log'] = { ok: true, rows: [] };
  document.body.innerHTML = '<div id="rsPanelMount"></div>';
  await on._rsPanelRender();
  const folds = (): HTMLDetailsElement[] => [...document.querySelectorAll('details')];
  folds()[0]!.open = true;
  const person = document.querySelector<HTMLElement>('.rsCircleCb')!;
  person.focus();
  person.click();
  await vi.waitFor(() => expect(person.isConnected).toBe(false));
  expect([folds().map(({ open }) => open), document.activeElement?.matches('.rsCircleCb')]).toEqual([[true, false], true]);

  // Whoever joined a moment ago can be put into the circle at once.
  let asked = 0;
  const joined = { ...members[0]!, installId: 'inst_d', name: 'Dee' };
  served.answers['/api/recsync/status'] = () => ({ ...status, ...more, members: asked++ ? [...members, joined] : members });
  await openSharedRecords(document.body);
  await vi.waitFor(() => expect(document.body.textContent).toContain('Dee'));
  served.answers['/api/recsync/status'] = status;
});

test('whoever looks for what colleagues offer sees it, however much stands above', async () => {
  const offer = {
    root: 'company:c1',
    label: 'Harbor',
    status: 'offered',
    from: { installId: 'inst_b', label: 'Ben' },
    count: 3,
    at: '2027-01-04',
  };
  served.answers['/api/teamsync/offers'] = { ok: true, offers: [offer], ignored: [] };
  on._saBackToList = async () => {
    document.body.innerHTML = '<div style="height: 5000px"></div><div id="rsOffersMount"></div>';
    await on._rsOffersRender();
  };
  await on._rsOffersLook();
  const { top, bottom } = document.getElementById('rsOffersMount')!.getBoundingClientRect();
  expect([top >= 0, bottom <= innerHeight]).toEqual([true, true]);
});
