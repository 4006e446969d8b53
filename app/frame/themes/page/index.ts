import './style/frame.css';
import './style/theme-list.css';
import { expose } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';
import { settingsCard } from '#core/page/settings-cards.ts';
import { isKnownBrowser, keepFirstPaint } from './first-paint.ts';
import { restoreFontSize } from './font-size.ts';
import * as handlers from './handlers.ts';
import { drawThemeList } from './theme/list.ts';
import { followOtherWindows, restoreTheme } from './theme/switch.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
panel({
  key: 'look',
  label: 'Your own theme',
  icon: 'palette',
  open: async (place) => (await import('./theme/editor.ts')).openEditor(place),
});
settingsCard({
  tab: 'look',
  label: 'Appearance',
  also: 'theme dark light mode colors colours font text size background look design',
  icon: 'palette',
  first: true,
  open: async (place) => (await import('./theme/card.ts')).openLook(place),
});

const isNew = !isKnownBrowser();
keepFirstPaint();
drawThemeList();
restoreFontSize();
followOtherWindows();
// A browser that has shown the app wears its theme since before the first paint.
if (isNew) void restoreTheme(isNew);
requestIdleCallback(() => {
  if (!isNew) void restoreTheme(isNew);
  void Promise.all([import('./sky/index.ts'), import('./theme/editor.ts')]);
});
