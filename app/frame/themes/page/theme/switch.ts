import { on } from '#core/page/handlers.ts';
import { goTo } from '#core/page/panels.ts';
import type { FrameKind } from '#frame/themes/shared/frame.ts';
import { restoreFontSize, sizeKey } from '../font-size.ts';
import { isCore, isPreset, readThemes, savedUnder, saveThemes, storedUnder, themeInForce } from './known.ts';
import { _themeSelSync, editValue, fillThemeList } from './list.ts';
import { wear } from './wear.ts';

/** Puts in force what the user chose in the theme list: a theme by name, or a backdrop. */
export function switchThemePreset(name: string): void {
  if (name === editValue) {
    _themeSelSync();
    return goTo('look');
  }
  if (name.startsWith('frame:')) {
    on._frameSet(name.slice('frame:'.length) as FrameKind);
    return _themeSelSync();
  }
  wear(name);
  void saveThemes({ currentTheme: name });
  _themeSelSync();
  if (document.getElementById('themeEditorGrid')?.childElementCount) on.initThemeEditor();
}

/**
 * Finishes what index.html began before the first paint. A preset is put on at once, a saved theme when the settings
 * are here; a browser that is new to this install takes the theme that they name. Without settings, as while the app is
 * locked, the page keeps what it wears.
 */
export async function restoreTheme(isNew: boolean): Promise<void> {
  const name = themeInForce();
  if (isPreset(name)) switchThemePreset(name);
  const config = await readThemes();
  if (!config) return;
  fillThemeList();
  on._frameApply(config.frame);
  if (isNew && config.currentTheme && config.currentTheme !== name) switchThemePreset(config.currentTheme);
  else if (!isCore(name) && !isPreset(name)) switchThemePreset(name);
}

/** What one window wears, the others wear too. */
export function followOtherWindows(): void {
  addEventListener('storage', async ({ key, newValue }) => {
    if (key === sizeKey) restoreFontSize();
    if ((key !== storedUnder && key !== savedUnder) || !newValue) return;
    const config = await readThemes();
    fillThemeList();
    wear(themeInForce());
    if (config) on._frameApply(config.frame);
    if (document.getElementById('themeEditorGrid')?.childElementCount) on.showThemeFields();
  });
}
