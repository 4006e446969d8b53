import { beforeEach, expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { showPanel } from '#core/page/panels.ts';
import { openLook } from '../testing.ts';
import { openLook as openCard } from './card.ts';

const { config, answers } = await openLook({
  themeTemplates: { Sunset: { '--bg': '#fff4e8', '--text': '#402010' } },
  hiddenPresetThemes: ['Mist'],
});
await showPanel('look');
const root = document.documentElement;
const list = document.querySelector('#themeSelectBtn') as HTMLSelectElement;
const editorList = document.querySelector('#themeTemplateSelect') as HTMLSelectElement;
const names = (from: HTMLSelectElement): string[] => [...from.options].map(({ value }) => value).filter((value) => !value.includes(':'));
const field = (key: string): HTMLInputElement => document.querySelector(`[data-var-text="${key}"]`) as HTMLInputElement;
const ownStyle = (): string[] => [...root.style].filter((name) => name !== '--app-font-scale' && !name.startsWith('--frame'));
const stored = (): (string | null | undefined)[] => [localStorage.getItem('zovira-theme'), config.currentTheme, list.value];

beforeEach(async () => {
  on.switchThemePreset('_light');
  await on.loadThemeTemplates();
});

test('both lists name Light, Dark, the presets that are left and the saved themes', () => {
  const themes = ['_light', '_dark', 'Quorvel', 'Ocean', 'Rosewood', 'Paper', 'Sunset'];
  expect([names(list), names(editorList), editorList.value]).toEqual([themes, themes, '_light']);
  expect([...editorList.options].slice(0, 2).map(({ text }) => text)).toEqual(['Light ☀️ (default)', 'Dark 🌙']);
});

test('a switch leaves nothing of the theme before, is remembered, and tells the style sheet whether the page is light', async () => {
  on.switchThemePreset('Quorvel');
  expect(ownStyle()).toEqual(expect.arrayContaining(['--bg', '--shell-art', '--shell-glow']));
  expect([root.dataset['theme'], root.dataset['light']]).toEqual([undefined, undefined]);
  on.switchThemePreset('Sunset');
  expect([ownStyle(), root.dataset['light']]).toEqual([['--bg', '--text'], '1']);
  on.switchThemePreset('_dark');
  expect([ownStyle(), root.dataset['theme'], root.dataset['light']]).toEqual([[], undefined, undefined]);
  await expect.poll(stored).toEqual(['_dark', '_dark', '_dark']);
});

test('edits of a core theme or a preset become a theme of the user’s own, and later edits change that one', async () => {
  on.switchThemePreset('Ocean');
  await expect.poll(() => field('--bg').value).toBe('#07151c');
  field('--bg').value = '#102030';
  field('--text').value = ' ';
  await on.applyThemeEdits();
  expect([root.style.getPropertyValue('--bg'), root.style.getPropertyValue('--text')]).toEqual(['#102030', '#e9f5f9']);
  expect(config.themeTemplates?.['Ocean-custom']).toMatchObject({ '--bg': '#102030', '--text': '#e9f5f9' });
  expect(stored()).toEqual(['Ocean-custom', 'Ocean-custom', 'Ocean-custom']);
  // The next start paints it at once.
  await expect.poll(() => localStorage.getItem('zovira-look')).toContain('"name":"Ocean-custom"');
  field('--bg').value = '#203040';
  await on.applyThemeEdits();
  expect(Object.entries(config.themeTemplates ?? {}).map(([name, values]) => [name, values['--bg']])).toEqual([
    ['Sunset', '#fff4e8'],
    ['Ocean-custom', '#203040'],
  ]);
  expect(document.getElementById('themeSaveStatus')?.textContent).toBe('✓ Applied & saved');
});

test('a theme that is chosen while the settings are still being read stays', async () => {
  const late = Promise.withResolvers<void>();
  const read = answers['GET /api/config'] as () => object;
  let asked = 0;
  answers['GET /api/config'] = async () => {
    const then = read();
    asked += 1;
    await late.promise;
    return then;
  };
  const loading = on.loadThemeTemplates();
  await expect.poll(() => asked).toBe(1);
  on.switchThemePreset('Ocean');
  answers['GET /api/config'] = read;
  late.resolve();
  await loading;
  expect(editorList.value).toBe('Ocean');
});

test('edits of Light, once reset, leave Light and not Dark', async () => {
  await expect.poll(() => field('--bg').value).toBe('#ffffff');
  // Also where the page became a dark one.
  field('--bg').value = '#10281f';
  field('--text').value = '#e9f5f9';
  await on.applyThemeEdits();
  on.resetThemeToDefault();
  expect([ownStyle(), root.dataset['theme'], field('--bg').value]).toEqual([[], 'light', '#ffffff']);
  // The name is the app's own, and no word of the user's.
  expect([list, editorList].map(({ selectedOptions }) => selectedOptions[0]?.text)).toEqual(['🎨 Light-custom', 'Light-custom']);
});

test('a theme is saved under a name of the user’s, worn, and deleted; Light and Dark can’t be', async () => {
  const answer = async (typed: string): Promise<void> => {
    await expect.poll(() => document.querySelector('dialog input')).not.toBeNull();
    (document.querySelector('dialog input') as HTMLInputElement).value = typed;
    document.querySelector<HTMLButtonElement>('dialog [type=submit]')?.click();
  };
  field('--accent').value = '#b00020';
  const refused = on._themeSaveAndWear();
  await answer('_mine');
  await refused;
  expect(document.querySelector('dialog')?.textContent).toContain('Name cannot start with _');
  document.querySelector<HTMLButtonElement>('dialog [type=submit]')?.click();
  await expect.poll(() => document.querySelector('dialog')).toBeNull();

  const saved = on._themeSaveAndWear();
  await answer('Crimson');
  await saved;
  expect([root.style.getPropertyValue('--accent'), list.value, editorList.value]).toEqual(['#b00020', 'Crimson', 'Crimson']);

  const deleted = on.deleteThemeTemplate();
  await expect.poll(() => document.querySelector('dialog')?.textContent).toContain('Delete theme "Crimson"?');
  document.getElementById('confirmOkBtn')?.click();
  await deleted;
  expect([config.themeTemplates, config.hiddenPresetThemes, root.dataset['theme']]).toEqual([
    expect.not.objectContaining({ Crimson: {} }),
    ['Mist'],
    'light',
  ]);

  await on.deleteThemeTemplate();
  expect(document.querySelector('dialog')?.textContent).toContain('Cannot delete Light or Dark');
  document.querySelector('dialog')?.close();
});

test('a color that can’t be read is said, and neither worn nor kept', async () => {
  const before = structuredClone(config);
  field('--bg').value = '#12';
  await on.applyThemeEdits();
  await on.saveThemeAs();
  expect(document.querySelector('dialog')?.textContent).toContain('“#12” is no color');
  expect([config, root.style.getPropertyValue('--bg')]).toEqual([before, '']);
  for (const dialog of document.querySelectorAll('dialog')) dialog.close();
  on.initThemeEditor();
});

test('words in the color of the page are worn only once the user has said so twice', async () => {
  field('--bg').value = '#fdfdfd';
  field('--text').value = '#ffffff';
  const applied = on.applyThemeEdits();
  await expect.poll(() => document.querySelector('dialog')?.textContent).toContain('hardly be readable');
  document.querySelector('dialog')?.close();
  await applied;
  expect(root.style.getPropertyValue('--text')).toBe('');
  on.initThemeEditor();
});

test('saved themes are not lost when the settings can’t be read before a write', async () => {
  const read = answers['GET /api/config'];
  const before = structuredClone(config);
  answers['GET /api/config'] = { ok: false, error: 'locked' };
  await on.applyThemeEdits();
  answers['GET /api/config'] = read;
  expect([config, document.getElementById('toasts')?.textContent]).toEqual([
    before,
    expect.stringContaining('The theme could not be saved'),
  ]);
});

test('a theme that another window edited is worn here as well, and shown by the open editor; so is its backdrop', async () => {
  on.switchThemePreset('Sunset');
  await expect.poll(() => field('--bg').value).toBe('#fff4e8');
  Object.assign(config, { themeTemplates: { Sunset: { '--bg': '#ffe0c0' } }, frame: { kind: 'space' } });
  dispatchEvent(new StorageEvent('storage', { key: 'zovira-look-saved', newValue: '1' }));
  await expect.poll(() => [field('--bg').value, root.dataset['frame']]).toEqual(['#ffe0c0', 'space']);
  const before = localStorage.getItem('zovira-look-saved');
  on._frameSet('theme');
  await expect.poll(() => localStorage.getItem('zovira-look-saved')).not.toBe(before);
});

test('a deleted preset is hidden for good', async () => {
  on.switchThemePreset('Paper');
  const deleted = on.deleteThemeTemplate();
  await expect.poll(() => document.getElementById('confirmOkBtn')).toBeTruthy();
  document.getElementById('confirmOkBtn')?.click();
  await deleted;
  expect([config.hiddenPresetThemes, names(editorList).includes('Paper'), config.currentTheme]).toEqual([
    ['Mist', 'Paper'],
    false,
    '_light',
  ]);
});

test('a colour is read however it is written, and one that can’t be read leaves the picker where it was', () => {
  const written = ['#abc', '#A1b2C3', 'rgb(1, 2, 3)', 'rgba(1, 2, 3, 0.5)', 'teal', '', 'no colour'];
  expect(written.map(on.cssColorToHex)).toEqual(['#aabbcc', '#A1b2C3', '#010203', '#010203', '#008080', '#000000', '#000000']);
  const picker = document.querySelector('[data-var="--accent"]') as HTMLInputElement;
  const type = (text: string): string => {
    field('--accent').value = text;
    field('--accent').dispatchEvent(new Event('input', { bubbles: true }));
    return picker.value;
  };
  expect([type('teal'), type('no colour'), type('#000')]).toEqual(['#008080', '#008080', '#000000']);
  picker.value = '#123456';
  picker.dispatchEvent(new Event('input', { bubbles: true }));
  expect(field('--accent').value).toBe('#123456');
});

test('the font size snaps to the nearest step and zooms the page, which still fills the window', () => {
  openCard(document.body.appendChild(document.createElement('div')));
  const steps = [96, 105, 104, 1].map((percent) => (on.setFontSize(percent), on._currentFontSize));
  expect(steps).toEqual([100, 100, 100, 80]);
  const body = getComputedStyle(document.body);
  expect([body.zoom, document.getElementById('fontSizeIndicator')?.textContent, localStorage.getItem('zovira_font_size')]).toEqual([
    '0.8',
    '80%',
    '80',
  ]);
  expect(document.querySelector('.app')?.getBoundingClientRect().width).toBeCloseTo(innerWidth, 0);
  on.setFontSize(100);
});
