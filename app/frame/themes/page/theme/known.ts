import { ask } from '#core/page/ask.ts';
import { inTurn } from '#core/page/in-turn.ts';
import { keep, kept } from '#core/page/kept.ts';
import type { Config } from '#core/shared/config.ts';
import type { ThemeValues } from '#frame/themes/shared/config.ts';
import { readConfig, writeConfig } from '#frame/settings/shared/config-routes.ts';
import { PRESET_THEMES } from './presets.ts';

/** Where this browser keeps the name of the theme, for index.html to read before the first paint. */
export const storedUnder = 'zovira-theme';
/** Changes once a theme or a backdrop is in the settings, for the other windows to put it on. */
export const savedUnder = 'zovira-look-saved';

/** The user's saved themes by name, as last read. */
export let _themeTemplates: Record<string, ThemeValues> = {};
export let _currentThemeName = '_light';
export let hiddenPresets: string[] = [];
const settings = inTurn();

export function isCore(name: string): boolean {
  return name.startsWith('_') && !Object.hasOwn(_themeTemplates, name);
}

export function isKnown(name: string): boolean {
  return isCore(name) || isPreset(name) || Object.hasOwn(_themeTemplates, name);
}

/** A theme that the user saved under a preset's name stands in its place. */
export function isPreset(name: string): boolean {
  return Object.hasOwn(PRESET_THEMES, name) && !Object.hasOwn(_themeTemplates, name);
}

export function valuesOf(name: string): ThemeValues {
  return (isPreset(name) ? PRESET_THEMES[name] : _themeTemplates[name]) ?? {};
}

/** What a theme is called where people read it: edits of Light are stored as "_light-custom". */
export function labelOfTheme(name: string): string {
  return name.replace(/^_./, (start) => start.charAt(1).toUpperCase());
}

/** The names after Light and Dark, in the order of the lists. */
export function otherThemes(): { presets: string[]; saved: string[] } {
  return {
    presets: Object.keys(PRESET_THEMES).filter((name) => isPreset(name) && !hiddenPresets.includes(name)),
    saved: Object.keys(_themeTemplates),
  };
}

export function themeInForce(): string {
  return kept(storedUnder) ?? '_light';
}

/** A theme that keeps its name, and a backdrop, would not be heard of otherwise. */
export function tellWindows(): void {
  keep(savedUnder, String(Date.now()));
}

export type ThemeSettings = Pick<Config, 'currentTheme' | 'themeTemplates' | 'hiddenPresetThemes'>;

/** Writes what changed, one after another. The page wears it already, whatever becomes of the write. */
export async function saveThemes(change: ThemeSettings): Promise<{ ok: boolean }> {
  const { currentTheme, themeTemplates, hiddenPresetThemes } = change;
  if (themeTemplates) _themeTemplates = themeTemplates;
  if (hiddenPresetThemes) hiddenPresets = hiddenPresetThemes;
  if (currentTheme) _currentThemeName = currentTheme;
  const remember = (): unknown => currentTheme && keep(storedUnder, currentTheme);
  // Other windows put a theme on as soon as they hear its name: a new one must be in the settings by then.
  if (!themeTemplates) remember();
  const saved = await settings.write(() => ask(writeConfig, change));
  if (themeTemplates && saved.ok) {
    remember();
    tellWindows();
  }
  return saved;
}

/** Reads the settings, after whatever is still being written to them. What was known stays when they can't be read. */
export async function readThemes(): Promise<Config | undefined> {
  const config = await settings.read(() => ask(readConfig, {}));
  if ('ok' in config) return undefined;
  ({ themeTemplates: _themeTemplates = {}, hiddenPresetThemes: hiddenPresets = [], currentTheme: _currentThemeName = '_light' } = config);
  return config;
}
