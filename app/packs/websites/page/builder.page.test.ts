import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import type { Website } from '../shared/website.ts';

const site = {
  id: 'site-0001',
  name: 'Hill Riders',
  tagline: '',
  theme: { accent: '', font: 'modern' },
  contact: { email: '', phone: '', address: '' },
  social: {},
  domain: '',
  pages: [{ id: 'pg-home', slug: '', title: 'Home', nav: true, description: '', blocks: [{ id: 'b-text', kind: 'text', heading: 'Us' }] }],
  posts: [],
  publish: {},
} as Website;
const status = { forms: { on: false, canMint: false }, firebase: { hasKey: false }, suggestSite: '', project: '', contactEmail: '' };
const { answers, asked } = serve({
  '/api/config': {},
  '/api/entity-types': { ok: true, types: {} },
  '/api/website/catalog': { ok: true, blocks: [], groups: [], starters: [] },
  '/api/website/sites': { ok: true, sites: [site] },
  '/api/website/site': { ok: true, site, status },
});
const { followOthers, load, openSite } = await import('./builder/load.ts');
const { save, saveNow } = await import('./builder/saving.ts');
const { S, byId, valueAt } = await import('./builder/state.ts');
const { previewAddress } = await import('./builder/frame.ts');
const {
  _wsAddPage,
  _wsAddPost,
  _wsAddress,
  _wsAddressTyped,
  _wsAnother,
  _wsDropPost,
  _wsMoveBlock,
  _wsMoveItem,
  _wsNewPage,
  _wsOpen,
  _wsPageSet,
  _wsPublished,
  _wsSet,
  _wsTab,
} = await import('./builder/deeds.ts');
const { _wsWizClose, _wsWzGo, _wsWzProject, _wsWzTest } = await import('./launch/deeds.ts');
const { openWebsites } = await import('./screen.ts');
const { shrink } = await import('./builder/photos.ts');
const sent = (): Website[] => asked.filter(({ path }) => path === '/api/website/save').map(({ body }) => (body as { site: Website }).site);

beforeEach(async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  openFrame();
  document.body.insertAdjacentHTML('beforeend', '<div id="wsMount"></div>');
  Object.assign(S, { site: undefined, dirty: false, saving: false });
  asked.length = 0;
  await load();
});

test('what is typed while a save travels goes with the next one, and the server’s own fields come back', async () => {
  const answer = Promise.withResolvers<unknown>();
  answers['/api/website/save'] = () => answer.promise;
  _wsSet('b-text|heading', 'Who we are');
  const saving = save();
  _wsSet('b-text|heading', 'Who we are now');
  _wsSet('site|publish.autoPublish', true);
  answer.resolve({
    ok: true,
    site: { ...site, publish: { lastVersion: 'v1' }, updatedAt: 'now', pages: [{ ...site.pages[0], slug: 'start' }] },
  });
  await saving;
  expect(S.site).toMatchObject({ updatedAt: 'now', publish: { lastVersion: 'v1', autoPublish: true }, pages: [{ slug: 'start' }] });
  await saveNow();
  expect(sent().map(({ pages }) => pages[0]?.blocks[0]?.['heading'])).toEqual(['Who we are', 'Who we are now']);
});

test.for([
  ['site|social.instagram', '@hill.riders', 'https://www.instagram.com/hill.riders'],
  ['site|social.youtube', 'youtube.com/@hill', 'https://youtube.com/@hill'],
  ['b-text|link', "https://maps.example/place/Joe's Bar/@44,-121?q=1", 'https://maps.example/place/Joe%27s%20Bar/@44,-121?q=1'],
  ['b-text|link', '(541) 555-0134', 'tel:5415550134'],
  ['site|domain', 'hill.example', 'https://hill.example'],
] as const)('an address that is typed as people write it leads somewhere: %s %s', ([path, typed, address]) => {
  _wsAddress(path, typed);
  expect(valueAt(path)).toBe(address);
  clearTimeout(S.saveT);
});

test('an address that leads nowhere is told, for no save keeps it', () => {
  const typed: [string, string][] = [
    ['site|domain', 'hill.example'],
    ['b-text|link', 'ann@hill.example'],
    ['site|domain', 'Hill Riders'],
    ['site|social.strava', '@hill'],
  ];
  for (const [path, address] of typed) {
    _wsAddress(path, address);
    _wsAddressTyped(path, address);
  }
  clearTimeout(S.saveT);
  const told = [...document.querySelectorAll('.toast')].map(({ textContent }) => /“(.*)”/.exec(textContent ?? '')?.[1]);
  expect(told.toSorted()).toEqual(['@hill', 'Hill Riders']);
});

test('a site that is named anew has that name where one chooses between sites', async () => {
  answers['/api/website/save'] = { ok: true, site };
  S.sites = [{ ...site, id: 'site-0000' }, { ...site }];
  _wsTab('look');
  _wsSet('site|name', 'Hill Riders of Tamar');
  await saveNow();
  const names = (): unknown[] => [...document.querySelectorAll('#wsMount .head option')].map(({ textContent }) => textContent);
  expect(names()).toEqual(['Hill Riders', 'Hill Riders of Tamar']);
  _wsTab('pages');
  expect(names()).toEqual(['Hill Riders', 'Hill Riders of Tamar']);
});

test('whoever began another site can go back to the one that stood open', async () => {
  S.sites = [{ ...site, id: 'site-0000' }, site];
  await _wsAnother();
  const [back] = [...document.querySelectorAll('#wsMount button')].filter(({ textContent }) => textContent?.trim() === 'Cancel');
  expect(back?.getAttribute('onclick')).toBe('_wsSite("site-0001")');
});

test('a link that led the preview to another site keeps no edit from being saved and shown', async () => {
  const frame = byId<HTMLIFrameElement>('wsFrame')!;
  await new Promise((resolve) => {
    frame.addEventListener('load', () => frame.src.startsWith('data:') && resolve(0));
    frame.src = 'data:text/html,Another site';
  });
  answers['/api/website/save'] = { ok: true, site };
  _wsSet('site|tagline', 'We ride');
  await saveNow();
  expect(new URL(frame.src).pathname).toBe('/api/website/preview/site-0001/');
});

test('a block that is opened is shown in the preview, however far down it stands', async () => {
  const frame = byId<HTMLIFrameElement>('wsFrame')!;
  const [home] = S.site!.pages;
  S.pageId = home!.id;
  await new Promise((resolve) => {
    frame.addEventListener('load', () => frame.srcdoc && resolve(0));
    const sections = home!.blocks.map(() => '<section style="height: 3000px"></section>');
    frame.srcdoc = `<main><h1 style="height: 3000px"></h1>${sections.join('')}</main>`;
  });
  _wsOpen(home!.blocks[0]!.id);
  expect(frame.contentWindow?.scrollY).toBeGreaterThan(2900);
});

test('what leads away from the site opens beside the preview, a mail too', async () => {
  const frame = byId<HTMLIFrameElement>('wsFrame')!;
  await new Promise((resolve) => {
    frame.addEventListener('load', () => frame.srcdoc && resolve(0));
    frame.srcdoc = ['/join/', 'https://hill.example', 'mailto:a@hill.example'].map((address) => `<a href="${address}">`).join('');
  });
  expect([...frame.contentDocument!.links].map(({ target }) => target)).toEqual(['', '_blank', '_blank']);
});

test('an edit that could not be saved stays, also when the page is opened again', async () => {
  answers['/api/website/save'] = { ok: false, error: 'The disk is full.' };
  _wsSet('site|name', 'Hill Riders of Tamar');
  await expect(saveNow()).rejects.toThrow('The disk is full.');
  expect(byId('wsSaved')?.textContent).toBe('· not saved: The disk is full.');
  await load();
  expect(S).toMatchObject({ dirty: true, site: { name: 'Hill Riders of Tamar' } });
});

test('an answer that left before a save brings nothing old back, and an address needs no https://', async () => {
  answers['/api/website/save'] = { ok: true, site: { ...site, updatedAt: '2026-01-02' } };
  answers['/api/website/site'] = async () => {
    _wsSet('b-text|heading', 'Typed meanwhile');
    _wsAddress('site|domain', 'hillriders.example');
    await saveNow();
    return { ok: true, site: { ...site, publish: { lastAt: '2026-01-01' }, updatedAt: '2026-01-01' }, status };
  };
  await openSite(site.id);
  answers['/api/website/site'] = { ok: true, site, status };
  expect(S.site).toMatchObject({ domain: 'https://hillriders.example', publish: { lastAt: '2026-01-01' } });
  expect(S.site?.pages[0]?.blocks[0]?.['heading']).toBe('Typed meanwhile');
});

test('what another window saved is shown, unless something is typed here', async () => {
  answers['/api/website/site'] = { ok: true, site: { ...site, name: 'Valley Riders', updatedAt: '2026-01-03' }, status };
  _wsSet('site|name', 'Typed here');
  await followOthers();
  expect(S.site?.name).toBe('Typed here');
  S.dirty = false;
  await followOthers();
  answers['/api/website/site'] = { ok: true, site, status };
  expect(S.site?.name).toBe('Valley Riders');
});

test('the walkthrough publishes what another window saved while it was open', async () => {
  Object.assign(on, { _zvsWizKit: new Proxy({}, { get: () => () => html`` }) });
  answers['/api/website/save'] = ({ site: given }: { site: Website }) => ({ ok: true, site: given });
  answers['/api/website/publish'] = { ok: false, error: 'Not now.' };
  S.wiz = { mode: 'update', step: 2, choice: 'free', error: '', busy: false, busyText: '' };
  answers['/api/website/site'] = { ok: true, site: { ...site, name: 'Valley Riders', updatedAt: '2026-01-03' }, status };
  await followOthers();
  await _wsWzGo();
  S.wiz = undefined;
  answers['/api/website/site'] = { ok: true, site, status };
  expect(sent().map(({ name }) => name)).toEqual(['Valley Riders']);
});

test('who comes back from Settings to the walkthrough can turn the forms on', async () => {
  Object.assign(on, { _zvsWizKit: new Proxy({}, { get: () => () => html`` }) });
  S.wiz = { mode: 'launch', step: 3, choice: 'free', error: '', busy: false, busyText: '' };
  answers['/api/website/site'] = { ok: true, site, status: { ...status, forms: { on: false, canMint: true } } };
  await openWebsites(document.body);
  answers['/api/website/site'] = { ok: true, site, status };
  S.wiz = undefined;
  expect(S.status?.forms.canMint).toBe(true);
});

test('a slow check of one project does not answer for the next', async () => {
  const slow = Promise.withResolvers<unknown>();
  S.wiz = { mode: 'launch', step: 2, choice: 'free', error: '', busy: false, busyText: '' };
  answers['/api/website/firebase-test'] = ({ firebaseSite }: { firebaseSite: string }) =>
    firebaseSite ? { ok: false, error: 'There is no such site.' } : slow.promise;
  const first = _wsWzTest();
  S.site!.publish = { firebaseSite: 'hill-riders' };
  await _wsWzTest();
  slow.resolve({ ok: true, url: 'https://old.web.app' });
  await first;
  const { test: checked } = S.wiz;
  S.wiz = undefined;
  expect(checked?.ok).toBe(false);
});

test('a block or an entry that was deleted comes back to its place with a press', () => {
  const written = { id: 'b-faq', kind: 'questions', items: [{ q: 'When?' }, { q: 'Where?' }] };
  S.site!.pages[0]!.blocks.unshift(structuredClone(written));
  const undo = (): void =>
    [...document.querySelectorAll<HTMLElement>('.toast button')].findLast((one) => one.textContent === 'Undo')!.click();
  _wsMoveItem('b-faq', 'items', 0, -1);
  undo();
  _wsMoveBlock('b-faq', 0);
  expect(S.site?.pages[0]?.blocks).toHaveLength(1);
  undo();
  expect(S.site?.pages[0]?.blocks[0]).toEqual(written);
});

test.each(['0123', '3210', '1302', '2031'])(
  'blocks that were deleted in the order %s come back each to its place, whichever is first',
  (order) => {
    const page = S.site!.pages[0]!;
    const [before, ids] = [page.blocks, ['b0', 'b1', 'b2', 'b3', 'b4']];
    for (const back of ['0123', '3210', '2130']) {
      page.blocks = ids.map((id) => ({ id, kind: 'text', heading: id }));
      const undo = new Map<string, HTMLElement>();
      for (const at of order) {
        _wsMoveBlock(`b${at}`, 0);
        undo.set(at, [...document.querySelectorAll<HTMLElement>('.toast .acts button')].at(-1)!);
      }
      for (const at of back) undo.get(at)!.click();
      expect(page.blocks.map(({ id }) => id)).toEqual(ids);
    }
    page.blocks = before;
  },
);

test('a new post shows in the preview once it is on the site, under the address that its title gave it', async () => {
  answers['/api/website/save'] = ({ site: given }: { site: Website }) => ({
    ok: true,
    site: { ...given, posts: given.posts.map((post) => ({ ...post, slug: post.title.toLowerCase() })) },
  });
  _wsTab('news');
  _wsAddPost();
  const { postId } = S;
  for (const title of ['Sn', 'Snow']) {
    _wsSet(`post|${postId}|title`, title);
    await saveNow();
  }
  _wsPublished(postId, 'yes');
  await saveNow();
  expect(previewAddress()).toBe('/api/website/preview/site-0001/news/snow/');
});

test('who leaves the walkthrough while it publishes hears that it failed', async () => {
  Object.assign(on, { _zvsWizKit: new Proxy({}, { get: () => () => html`` }) });
  const answer = Promise.withResolvers<unknown>();
  answers['/api/website/publish'] = () => answer.promise;
  S.wiz = { mode: 'update', step: 2, choice: 'free', error: '', busy: false, busyText: '' };
  const publishing = _wsWzGo();
  _wsWizClose();
  answer.resolve({ ok: false, error: 'The key was revoked.' });
  await publishing;
  expect(document.getElementById('toasts')?.textContent).toContain('The key was revoked.');
});

test('another project than the one that was checked is checked before the walkthrough goes on', async () => {
  Object.assign(on, { _zvsWizKit: new Proxy({}, { get: () => () => html`` }) });
  answers['/api/website/save'] = ({ site: given }: { site: Website }) => ({ ok: true, site: given });
  answers['/api/website/firebase-test'] = { ok: false, error: 'The key is not of that project.' };
  const test = { ok: true, site: 'hill-riders-1', url: 'https://hill-riders-1.web.app' } as const;
  Object.assign(S.site!.publish, { project: 'hill-riders-1', firebaseSite: 'hill-riders-1' });
  answers['/api/website/site'] = () => ({ ok: true, site: S.site, status: { ...status, firebase: { hasKey: true, clientEmail: '' } } });
  S.wiz = { mode: 'launch', step: 2, choice: 'free', error: '', busy: false, busyText: '', test };
  await _wsWzProject('hill-riders-1');
  expect(S.wiz?.test).toBe(test);
  await _wsWzProject('https://console.firebase.google.com/project/hill-riders-2/overview');
  expect(asked.filter(({ path }) => path === '/api/website/firebase-test').map(({ body }) => body)).toEqual([
    { siteId: site.id, firebaseSite: 'hill-riders-2' },
  ]);
  expect(S.wiz?.test).toMatchObject({ ok: false });
  S.wiz = undefined;
  answers['/api/website/site'] = { ok: true, site, status };
});

test('a page that is renamed has its new name and address wherever they stand', async () => {
  answers['/api/website/save'] = ({ site: given }: { site: Website }) => ({ ok: true, site: given });
  _wsNewPage('');
  byId<HTMLInputElement>('wsNewPage')!.value = 'About';
  _wsAddPage();
  _wsPageSet('title', 'Über uns');
  _wsPageSet('slug', 'Über uns');
  await saveNow();
  const shown = [...document.querySelectorAll('#wsLeft [data-names]')].map(({ textContent }) => textContent);
  expect(shown).toEqual(['Home', 'Home page', 'Über uns', '/uber-uns/', 'Über uns']);
});

test('a button whose page was deleted says so, and not by the page’s key', () => {
  const fields = [{ key: 'to', label: 'Leads to', type: 'link' }] as const;
  S.cat!.blocks = [{ kind: 'text', label: 'Text', fields, available: true } as never];
  _wsSet('b-text|to', 'page:pg-gone');
  _wsOpen('b-text');
  expect([...document.querySelectorAll('#wsLeft select option:checked')].at(-1)?.textContent).toBe('A page that was deleted');
  expect(byId('wsLeft')?.querySelector('.ws-fields input[value^="page:"]')).toBeNull();
  S.cat!.blocks = [];
});

test('how far the live site is behind stays in view on another tab, and goes with the site', () => {
  byId('wsChanges')!.textContent = '· 3 pages not live yet';
  _wsTab('look');
  expect(byId('wsChanges')?.textContent).toBe('· 3 pages not live yet');
  S.site = { ...site, id: 'site-0002' };
  _wsTab('pages');
  expect(byId('wsChanges')?.textContent).toBe('');
});

test('a post is deleted also when the site was saved elsewhere while the question stood', async () => {
  _wsTab('news');
  _wsAddPost();
  const dropping = _wsDropPost(S.postId);
  S.site = structuredClone(S.site);
  [...document.querySelectorAll<HTMLElement>('dialog[open] button')].find(({ textContent }) => textContent === 'Delete')!.click();
  await dropping;
  expect(S.site?.posts).toEqual([]);
});

test('the title of a new page outlives a press on something else', () => {
  _wsNewPage('Join us');
  _wsTab('news');
  _wsTab('pages');
  expect(byId<HTMLInputElement>('wsNewPage')?.value).toBe('Join us');
  _wsAddPage();
  expect(byId<HTMLInputElement>('wsNewPage')?.value).toBe('');
});

test('a page needs a title, and begins with a block that bears it', () => {
  const typed = byId<HTMLInputElement>('wsNewPage')!;
  typed.value = '  ';
  _wsAddPage();
  expect(S.site?.pages).toHaveLength(1);
  typed.value = ' Join & ride ';
  _wsAddPage();
  expect(S.site?.pages[1]).toMatchObject({ slug: 'join-ride', title: 'Join & ride', blocks: [{ kind: 'text', heading: 'Join & ride' }] });
});

async function picture(width: number, height: number, type: string): Promise<File> {
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  canvas.getContext('2d')!.fillRect(0, 0, 1, 1);
  const blob = await new Promise<Blob | null>((done) => canvas.toBlob(done, type));
  return new File([blob!], 'photo', { type });
}
test.each([
  { of: [4000, 3000], type: 'image/jpeg', becomes: [1800, 1350], as: 'image/jpeg' },
  { of: [1000, 800], type: 'image/jpeg', becomes: [1000, 800], as: 'image/jpeg' },
  { of: [2400, 1000], type: 'image/png', becomes: [2400, 1000], as: 'image/png' },
])('a photo of $of goes out as $becomes', async ({ of: [width = 0, height = 0], type, becomes, as }) => {
  const { dataB64, mime } = await shrink(await picture(width, height, type));
  const drawn = Object.assign(new Image(), { src: `data:${mime};base64,${dataB64}` });
  await drawn.decode();
  expect([mime, drawn.naturalWidth, drawn.naturalHeight]).toEqual([as, ...becomes]);
});

test('what is no photo is refused in a sentence', async () => {
  await expect(shrink(new File(['words'], 'notes.jpg', { type: 'image/jpeg' }))).rejects.toThrow('That file is not a photo');
});
