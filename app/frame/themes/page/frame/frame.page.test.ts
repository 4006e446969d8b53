import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openLook } from '../testing.ts';

const weather: { code: number; temp?: number; wind?: number } = { code: 3, temp: 20, wind: 30 };
const { config, asked, answers } = await openLook({}, { '/api/frame/weather': () => ({ ok: true, ...weather }) });
const root = document.documentElement;
const list = document.querySelector('#themeSelectBtn') as HTMLSelectElement;
const traces = (): string[] => [...root.style].filter((name) => name.startsWith('--frame'));

function choose(value: string): void {
  list.value = value;
  list.dispatchEvent(new Event('change'));
}

beforeEach(() => on.switchThemePreset('_light'));

test('a backdrop is chosen in the theme list, which goes on showing the theme', () => {
  choose('frame:space');
  expect([root.dataset['frame'], root.dataset['ink'], root.dataset['theme'], list.value]).toEqual(['space', 'light', 'light', '_light']);
  expect([config.frame, on._frameOption('space')?.text, on._frameOption('theme')?.text]).toEqual([{ kind: 'space' }, '✓ Space', 'None']);
  choose('frame:streaks');
  expect(root.style.getPropertyValue('--frame-art')).toBe(on.PRESET_THEMES['Quorvel']?.['--shell-art']);
  choose('frame:theme');
  expect([root.dataset['frame'], root.dataset['ink'], traces(), on._frameOption('space')?.text]).toEqual([
    undefined,
    undefined,
    [],
    'Space',
  ]);
});

test('the ink follows what the bar really looks like, also after a switch of themes', async () => {
  choose('frame:water');
  expect([root.dataset['ink'], root.style.getPropertyValue('--frame-bar')]).toEqual(['dark', 'rgb(184, 230, 251)']);
  choose('_dark');
  expect(root.dataset['ink']).toBe('light');

  const picture = (colour: string): string => {
    const canvas = document.createElement('canvas');
    const context = canvas.getContext('2d') as CanvasRenderingContext2D;
    context.fillStyle = colour;
    context.fillRect(0, 0, canvas.width, canvas.height);
    return canvas.toDataURL();
  };
  on._frameApply({ kind: 'image', image: picture('#fff') });
  await expect.poll(() => root.dataset['ink']).toBe('dark');
  on._frameApply({ kind: 'image', image: picture('#123') });
  await expect.poll(() => root.dataset['ink']).toBe('light');
});

test('the sky is placed by the homes on file, else by the clock, and tells which', async () => {
  expect(await on._frameWhereLoad({ lat: 10, lon: 0 })).toEqual({ lat: 10, lon: 0, source: 'set' });
  choose('frame:daylight');
  await expect.poll(() => on._frameOption('daylight')?.title).toMatch(/^Sun (up|down) · -?\d+° high, bearing \d+° · placed by your clock/);
  expect([on._frameWhere, traces()]).toEqual([
    { lat: 37, lon: expect.closeTo(-new Date().getTimezoneOffset() / 4), source: 'clock' },
    expect.arrayContaining(['--frame-art', '--frame-glow']),
  ]);
  await on._frameWhereLoad({ lat: 0, lon: 0 });
  expect(asked.filter(({ path }) => path === '/api/frame/where')).toHaveLength(1);
});

test('the weather is painted over the sky and asked for every ten minutes at most; a late answer paints over nothing', async () => {
  choose('frame:weather');
  await expect.poll(() => on._frameOption('weather')?.title).toMatch(/^cloudy · 68°F · wind 19 mph · placed by your clock/);
  expect([root.dataset['wx'], root.style.getPropertyValue('--frame-bg')]).toEqual([
    'cloud',
    expect.stringContaining('rgba(100, 116, 139, 0.35)'),
  ]);
  weather.code = 75;
  await on._frameWeatherPaint({});
  expect(root.dataset['wx']).toBe('cloud');

  vi.setSystemTime(Date.now() + 11 * 60_000);
  await on._frameWeatherPaint({});
  expect(root.dataset['wx']).toBe('snow');
  vi.setSystemTime(Date.now() + 11 * 60_000);
  const answer = Promise.withResolvers();
  answers['/api/frame/weather'] = answer.promise;
  const late = on._frameWeatherPaint({});
  choose('frame:water');
  answer.resolve({ ok: true, code: 95 });
  await late;
  expect([root.dataset['frame'], root.dataset['wx']]).toEqual(['water', undefined]);
  vi.useRealTimers();
});

test('a picture is made small enough to be kept in the settings', async () => {
  const noise = new ImageData(2000, 1500);
  crypto.getRandomValues(new Uint8Array(noise.data.buffer, 0, 65_536));
  for (let at = 65_536; at < noise.data.length; at += 65_536) noise.data.copyWithin(at, 0, Math.min(65_536, noise.data.length - at));
  const canvas = new OffscreenCanvas(2000, 1500);
  canvas.getContext('2d')?.putImageData(noise, 0, 0);
  const files = new DataTransfer();
  files.items.add(new File([await canvas.convertToBlob()], 'noise.png'));
  const input = document.createElement('input');
  input.type = 'file';
  input.files = files.files;
  await on._frameImagePicked(input);
  expect([config.frame?.kind, config.frame?.image?.slice(0, 23)]).toEqual(['image', 'data:image/jpeg;base64,']);
  expect(config.frame?.image?.length).toBeLessThanOrEqual(900 * 1024);
  expect(document.getElementById('toasts')?.textContent).toContain('Your picture is on the frame');

  files.items.clear();
  files.items.add(new File(['no picture'], 'notes.txt'));
  input.files = files.files;
  await on._frameImagePicked(input);
  expect([document.getElementById('toasts')?.textContent, config.frame?.kind]).toEqual([
    expect.stringContaining('That picture would not fit'),
    'image',
  ]);

  document.getElementById('toasts')?.replaceChildren();
  answers['POST /api/config'] = { ok: false, error: 'The disk is full.' };
  files.items.clear();
  files.items.add(new File([await (await fetch(document.createElement('canvas').toDataURL())).blob()], 'small.png'));
  input.files = files.files;
  await on._frameImagePicked(input);
  expect(document.querySelectorAll('.toast')).toHaveLength(1);
  expect(document.getElementById('toasts')?.textContent).toContain('Your picture could not be saved');
});
