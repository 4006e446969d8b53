import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, openDialog } from '#core/page/kit.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { contrast } from '#core/shared/colour.ts';
import { surfaceChanged } from '../frame/apply.ts';
import { cssColorToHex } from './colour.ts';
import { isColour, keepInStep, themeFieldCards, themeFields, wornNow } from './fields.ts';
import {
  _currentThemeName,
  _themeTemplates,
  hiddenPresets,
  isCore,
  isKnown,
  isPreset,
  labelOfTheme,
  otherThemes,
  readThemes,
  saveThemes,
  type ThemeSettings,
} from './known.ts';
import { fillThemeList } from './list.ts';
import { switchThemePreset } from './switch.ts';
import { takeOff, wear } from './wear.ts';

export { cssColorToHex } from './colour.ts';

let statusTimer: ReturnType<typeof setTimeout> | undefined;

function say(text: string, forMs: number): void {
  const status = document.getElementById('themeSaveStatus');
  if (!status) return;
  clearTimeout(statusTimer);
  status.hidden = false;
  status.textContent = text;
  statusTimer = setTimeout(() => {
    status.hidden = true;
    status.textContent = '✓ Applied';
  }, forMs);
}

function refuse(title: string): void {
  openDialog({ title, body: html``, actions: button({ label: 'OK', kind: 'primary', more: { type: 'submit', autofocus: true } }) });
}

/** Changes the settings as they are now. Where they can't be read nothing is written: it would drop the other themes. */
async function change(next: () => ThemeSettings): Promise<boolean> {
  const saved = (await readThemes()) !== undefined && (await saveThemes(next())).ok;
  if (!saved) on.showToast({ kind: 'error', title: 'The theme could not be saved', msg: 'This window keeps its look until it is closed.' });
  return saved;
}

/** What the page wore when the fields were drawn. */
let drawnFor = '';

/** Shows the fields as they were left with what is typed in them, unless the page wears something else by now. */
export function showThemeFields(): void {
  if (document.getElementById('themeEditorGrid')?.childElementCount && drawnFor === wornNow()) void loadThemeTemplates();
  else on.initThemeEditor();
}

/** Draws the fields with what the page wears now, where the editor is open. */
export function initThemeEditor(): void {
  const grid = document.getElementById('themeEditorGrid');
  if (!grid) return;
  grid.innerHTML = html`${themeFieldCards()}`.text;
  grid.oninput = keepInStep;
  drawnFor = wornNow();
  void loadThemeTemplates();
}

export async function loadThemeTemplates(): Promise<void> {
  await readThemes();
  fillThemeList();
  const list = document.querySelector<HTMLSelectElement>('#themeTemplateSelect');
  if (!list) return;
  const { presets, saved } = otherThemes();
  const core = html`<option value="_light">Light ☀️ (default)</option><option value="_dark">Dark 🌙</option>`;
  rewrite(list, html`${core}${[...presets, ...saved].map((name) => html`<option value="${name}">${labelOfTheme(name)}</option>`)}`);
  list.value = _currentThemeName;
}

/** Puts a theme from the editor's list in force. */
export async function loadThemeTemplate(name: string): Promise<void> {
  if (isKnown(name)) switchThemePreset(name);
}

/** Core themes and presets are never changed: edits of them are a theme of the user's own. */
function nameForEdits(current: string): string {
  if (!current) return '_custom';
  return isCore(current) || isPreset(current) ? `${current}-custom` : current;
}

/** A colour that can't be read would leave the app without one, also after a restart. */
function hasUnreadable(): boolean {
  const wrong = themeFields().find((field) => field.value.trim() && isColour(field) && !CSS.supports('color', field.value.trim()));
  if (!wrong) return false;
  refuse(`“${wrong.value.trim()}” is no color`);
  return true;
}

/** Below this the words of a page are lost in it. */
const leastContrast = 2.5;

/** Whether words would have nearly the colour of the page. */
function hidesWords(): boolean {
  const worn = getComputedStyle(document.documentElement);
  const [words, page] = ['--text', '--bg'].map((key) => {
    const typed = themeFields()
      .find(({ dataset }) => dataset['varText'] === key)
      ?.value.trim();
    return cssColorToHex(typed || worn.getPropertyValue(key));
  }) as [string, string];
  return contrast(words, page) < leastContrast;
}

/** Whether the edits can't be worn, or the user thought better of them: the way back from words that nobody can read would be as hard to find. */
async function isRefused(): Promise<boolean> {
  if (hasUnreadable()) return true;
  const lines = ['“Words” and “Page” have nearly the same color.'];
  return hidesWords() && !(await on.showConfirm('Words would hardly be readable', lines, 'Use them anyway'));
}

/** Puts the edits on the page and keeps them. */
export async function applyThemeEdits(): Promise<void> {
  if (await isRefused()) return;
  const worn = getComputedStyle(document.documentElement);
  // An empty field changes nothing: the theme keeps what is worn, which after a restart would be another core theme's.
  const edits = themeFields().map(
    ({ dataset: { varText = '' }, value }) => [varText, value.trim() || worn.getPropertyValue(varText).trim()] as const,
  );
  for (const [property, value] of edits) document.documentElement.style.setProperty(property, value);
  surfaceChanged();
  say('✓ Applied & saved', 2500);
  const isSaved = await change(() => {
    const name = nameForEdits(_currentThemeName);
    return { themeTemplates: { ..._themeTemplates, [name]: Object.fromEntries(edits) }, currentTheme: name };
  });
  // As it will after the next start, whose first paint goes by what is worn under the new name.
  if (isSaved) wear(_currentThemeName);
  await loadThemeTemplates();
}

/** Keeps the fields as a theme of the user's own. Gives its name, or nothing when the user thought better of it. */
export async function saveThemeAs(): Promise<string | undefined> {
  if (await isRefused()) return undefined;
  const name = (await on._zvAskP('Theme name', '', { required: true }))?.trim();
  if (!name) return undefined;
  if (name.startsWith('_')) return void refuse('Name cannot start with _');
  const values = Object.fromEntries(themeFields().map((field) => [field.dataset['varText'] ?? '', field.value.trim()]));
  if (!(await change(() => ({ themeTemplates: { ..._themeTemplates, [name]: values }, currentTheme: name })))) return undefined;
  await loadThemeTemplates();
  say(`✓ Saved "${name}"`, 2000);
  return name;
}

/** The theme that was just saved is the one in force, so the page wears it too. */
export async function _themeSaveAndWear(): Promise<void> {
  const name = await saveThemeAs();
  if (name) switchThemePreset(name);
}

export async function deleteThemeTemplate(): Promise<void> {
  const name = _currentThemeName;
  if (isCore(name)) return refuse('Cannot delete Light or Dark — these are the core themes.');
  if (!(await on.showConfirm(`Delete theme "${labelOfTheme(name)}"?`, [], 'Delete'))) return;
  const deleted = await change(() => {
    const { [name]: _, ...themeTemplates } = _themeTemplates;
    const hiddenPresetThemes = isPreset(name) ? [...new Set([...hiddenPresets, name])] : hiddenPresets;
    return { themeTemplates, hiddenPresetThemes, currentTheme: '_light' };
  });
  if (!deleted) return;
  switchThemePreset('_light');
  await loadThemeTemplates();
}

/** Back to the core theme under the edits, on the page alone: the one that they were made of, else the one as bright as the page. */
export function resetThemeToDefault(): void {
  const { dataset } = document.documentElement;
  const [, edited] = /^_(light|dark)-/.exec(_currentThemeName) ?? [];
  if (edited ? edited === 'light' : dataset['light']) dataset['theme'] = 'light';
  takeOff();
  surfaceChanged();
  initThemeEditor();
}
