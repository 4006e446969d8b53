import type { Frame } from './frame.ts';

/** The values of a theme by property, such as `--bg`; a property that it leaves out keeps the value of the Dark theme. */
export type ThemeValues = Record<string, string>;

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** `_light`, `_dark`, the name of a preset or of a saved theme. */
    currentTheme: string;
    /** The user's own themes, by name. */
    themeTemplates: Record<string, ThemeValues>;
    /** Presets that the user deleted. */
    hiddenPresetThemes: string[];
    /** What the top bar and the footer wear. */
    frame: Frame;
  }
}
