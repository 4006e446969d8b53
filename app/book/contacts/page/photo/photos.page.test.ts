import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { avatar } from '#core/page/kit.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const photos: { [id: string]: string } = {};
let isLocked = true;
const served = serve({
  'GET /api/config': {},
  'GET /api/entity-layout': { ok: true, layout: [] },
  '/api/entity-types': { ok: true, types: {} },
  'GET /api/contact/photos': () => (isLocked ? { ok: false, error: 'Locked' } : { ok: true, photos }),
  'POST /api/contact/photo': ({ id, photo }: { id: string; photo: string }) => ((photos[id] = photo), { ok: true, photo }),
});
vi.spyOn(console, 'debug').mockReturnValue();
await import('#features.page.ts');
await import('#core/page/second-halves.ts');

/** A picture of stripes: red above, then green, then blue below. */
async function stripes(
  width: number,
  height: number,
  bands: readonly (readonly [part: number, colour: string])[],
  type = 'image/png',
): Promise<File> {
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  const context = canvas.getContext('2d')!;
  let top = 0;
  for (const [part, colour] of bands) {
    context.fillStyle = colour;
    context.fillRect(0, top, width, (top += part * height));
    context.clearRect(0, top, width, height);
  }
  const blob = await new Promise<Blob | null>((made) => canvas.toBlob(made, type));
  return new File([blob!], 'face.png', { type });
}

async function colourAt(picture: string, x: number, y: number): Promise<string> {
  const image = new Image();
  image.src = picture;
  await image.decode();
  const canvas = Object.assign(document.createElement('canvas'), { width: image.width, height: image.height });
  const context = canvas.getContext('2d')!;
  context.drawImage(image, 0, 0);
  const [red = 0, green = 0, blue = 0] = context.getImageData(x * image.width, y * image.height, 1, 1).data;
  return [red, green, blue].map((channel) => (channel > 128 ? 1 : 0)).join('');
}

const spot = (): HTMLElement => document.querySelector<HTMLElement>('#edRecordHead [data-photo-cid=p1]')!;
const toasts = (): string[] => [...document.querySelectorAll('.toast-title')].map(({ textContent }) => textContent);
function give(kind: 'paste' | 'drop', target: Element, file?: File): boolean {
  const data = new DataTransfer();
  if (file) data.items.add(file);
  else data.setData('text/plain', 'https://pictures.example/ada');
  const event =
    kind === 'paste'
      ? new ClipboardEvent(kind, { clipboardData: data, bubbles: true, cancelable: true })
      : new DragEvent(kind, { dataTransfer: data, bubbles: true, cancelable: true });
  return target.dispatchEvent(event);
}

beforeEach(async () => {
  document.querySelector('#toasts')?.replaceChildren();
  await on._openEntityPage('contact', 'p1', { id: 'p1', firstName: 'Ada', lastName: 'Berg' });
});

test('pictures that could not be read at first are asked for again, and show wherever the person is', async () => {
  expect(spot().textContent).toBe('AB');
  const elsewhere = document.createElement('div');
  elsewhere.innerHTML = avatar({ name: 'Ada Berg', contact: 'p1' }).text;
  document.body.append(elsewhere);
  isLocked = false;
  photos['p1'] = 'data:image/jpeg;base64,AAAA';
  await on._entityDetailRefresh();
  await vi.waitFor(() => expect(spot().querySelector('img')).not.toBeNull());
  expect([elsewhere.querySelectorAll('img').length, elsewhere.querySelector('[title]')]).toEqual([1, null]);
  elsewhere.remove();
  await on._zvContactPhoto('p1');
  document.querySelectorAll<HTMLElement>('.menu button')[1]!.click();
  await vi.waitFor(() => expect(spot().textContent).toBe('AB'));
});

test('a tall picture is cut above its middle, on white, and shown wherever the person is', async () => {
  expect(spot().textContent).toBe('AB');
  // The square begins at 0.3 of the spare height: a quarter of the whole is 0.225 down.
  const file = await stripes(100, 400, [
    [0.2, '#f00'],
    [0.2, '#0f0'],
  ]);
  expect(give('drop', spot().firstElementChild!, file)).toBe(false);
  await vi.waitFor(() => expect(toasts()).toEqual(['Picture saved']));
  const saved = photos['p1'] ?? '';
  expect([saved.slice(0, 23), await colourAt(saved, 0.5, 0.1), await colourAt(saved, 0.5, 0.95)]).toEqual([
    'data:image/jpeg;base64,',
    '010',
    '111',
  ]);
  expect([spot().querySelector('img')?.src, spot().title]).toEqual([saved, 'Change the picture']);
  // A page that is drawn with the picture gives it up too.
  await on._openEntityPage('contact', 'p2', { id: 'p2', firstName: 'Bo' });
  await on._openEntityPage('contact', 'p1', { id: 'p1', firstName: 'Ada', lastName: 'Berg' });
  expect(spot().querySelector('img')).not.toBeNull();
  spot().click();
  await vi.waitFor(() => expect(document.querySelectorAll('.menu button')).toHaveLength(2));
  document.querySelectorAll<HTMLElement>('.menu button')[1]!.click();
  await vi.waitFor(() => expect([spot().textContent, toasts()[1]]).toEqual(['AB', 'Picture removed']));
});

test('a picture is pasted for the person whose page is open, but not while somebody types', async () => {
  const file = await stripes(40, 40, [[1, '#00f']]);
  document.body.insertAdjacentHTML('beforeend', '<textarea id="note"></textarea>');
  expect([give('paste', document.getElementById('note')!, file), give('paste', document.body)]).toEqual([true, true]);
  expect(give('paste', document.body, file)).toBe(false);
  await vi.waitFor(() => expect(toasts()).toEqual(['Picture saved']));
  // Whoever ticked something types nothing.
  document.body.insertAdjacentHTML('beforeend', '<input type="checkbox" id="tick" /><dialog id="over"><button>Cancel</button></dialog>');
  document.getElementById('tick')!.focus();
  expect(give('paste', document.getElementById('tick')!, file)).toBe(false);
  // A dialog that is over the page is what the picture was meant for.
  const over = document.querySelector<HTMLDialogElement>('#over')!;
  over.showModal();
  expect(give('paste', over, file)).toBe(true);
  over.remove();
  // Behind another page it is open no more.
  const page = on._entityDetailState!;
  page.mountEl!.hidden = true;
  expect(give('paste', document.body, file)).toBe(true);
  page.mountEl!.hidden = false;
  page.type = 'company';
  expect(give('paste', document.body, file)).toBe(true);
});

test('what is no picture changes nothing and says so', async () => {
  const before = photos['p1'];
  // One at a time: a toast goes by itself, on a busy machine before the next is there.
  give('drop', spot());
  await vi.waitFor(() => expect(toasts()).toContain('Drop a picture file'));
  give('drop', spot(), new File(['no picture'], 'x.png', { type: 'image/png' }));
  await vi.waitFor(() => expect(toasts()).toContain('Picture not saved'));
  expect(photos['p1']).toBe(before);
});

test('the faces of a list of people become places for their pictures', () => {
  const holder = document.createElement('div');
  holder.innerHTML = '<input class="entity-contact-chk" data-cid="p7" /><span>CS</span><input class="entity-contact-chk" /><span>?</span>';
  on._zvContactPhotoDecorate(holder);
  expect(
    [...holder.querySelectorAll<HTMLElement>('span')].map(({ dataset, role, tabIndex }) => [dataset['photoCid'], role, tabIndex]),
  ).toEqual([
    ['p7', 'button', 0],
    [undefined, null, -1],
  ]);
});

test('a logo is stored as it is, a face as a square, white where its picture was transparent', async () => {
  await on._openEntityPage('lead', 'l1', { id: 'l1', name: 'Mara' });
  served.answers['/api/entity/field-value'] = { ok: true };
  const sent = (): { key: string; value: string }[] =>
    served.asked.filter(({ path }) => path.endsWith('field-value')).map(({ body }) => body as { key: string; value: string });
  const file = await stripes(100, 100, [[0.5, '#f00']]);
  await on._zvLogoSetFromFile('lead', 'l1', '', new File(['text'], 'a.txt', { type: 'text/plain' }));
  await on._zvLogoSetFromFile('lead', 'l1', '', new File([new Uint8Array(2_000_001)], 'a.png', { type: 'image/png' }));
  await on._zvLogoSetFromFile('lead', 'l1', '', new File(['II*'], 'print.tif', { type: 'image/tiff' }));
  await on._zvLogoSetFromFile('lead', 'l1', '', file);
  await on._zvFaceSetFromFile('lead', 'l1', file);
  expect(toasts()).toEqual(['Pick an image file', 'Image too large', 'Could not read that picture', 'Logo updated', 'Photo updated']);
  const [logo, face] = sent();
  expect([
    logo?.key,
    logo?.value.slice(0, 15),
    face?.key,
    await colourAt(face?.value ?? '', 0.5, 0.2),
    await colourAt(face?.value ?? '', 0.5, 0.9),
  ]).toEqual(['logo', 'data:image/png;', 'photo', '100', '111']);
  await on._zvFaceClear('lead', 'l1');
  expect([on._entityDetailState?.record['photo'], sent().at(-1)]).toMatchObject(['', { key: 'photo', value: '' }]);
});
