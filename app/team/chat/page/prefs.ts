// How the conversations of this window look.
import { call, value } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, field, onPressBeside, openDialog, select } from '#core/page/kit.ts';
import { keep, kept } from '#core/page/kept.ts';

const storedUnder = 'zovira_chatPrefs';
const dialogId = 'chatPrefsOverlay';

/** The room between two messages, in pixels. */
const densities = { compact: 2, cozy: 6, roomy: 12 };
type Density = keyof typeof densities;
export interface ChatPrefs {
  accent: string;
  /** Empty for the usual colour. */
  nameColor: string;
  density: Density;
}
const defaults: ChatPrefs = { accent: '#06b6d4', nameColor: '', density: 'cozy' };

export function _chatPrefsGet(): ChatPrefs {
  let stored: Partial<ChatPrefs> | null = null;
  try {
    stored = JSON.parse(kept(storedUnder) || 'null');
  } catch {
    // Whatever can't be read counts as not set.
  }
  const { accent, nameColor, density } = stored ?? {};
  return {
    accent: accent || defaults.accent,
    nameColor: typeof nameColor === 'string' ? nameColor : defaults.nameColor,
    density: density && Object.hasOwn(densities, density) ? density : defaults.density,
  };
}

/** Puts the look onto the page of chats. */
export function _chatPrefsRender(): void {
  const { accent, nameColor, density } = _chatPrefsGet();
  const { style } = document.getElementById('chatPageMount') ?? {};
  style?.setProperty('--chat-accent', accent);
  style?.setProperty('--chat-name', nameColor || 'var(--muted)');
  style?.setProperty('--chat-gap', `${densities[density]}px`);
}

export function _chatPrefsApply(prefs: Partial<ChatPrefs>, roomId: string): void {
  keep(storedUnder, JSON.stringify({ ..._chatPrefsGet(), ...prefs }));
  _chatPrefsRender();
  if (document.getElementById(dialogId)) _chatPrefsOpen(roomId);
}
export const _chatPrefsSet = (key: keyof ChatPrefs, chosen: string, roomId: string): void => _chatPrefsApply({ [key]: chosen }, roomId);

export function _chatPrefsOpen(roomId: string): void {
  document.getElementById(dialogId)?.remove();
  const { accent, nameColor, density } = _chatPrefsGet();
  const colour = (label: string, key: 'accent' | 'nameColor', shown: string): ReturnType<typeof field> =>
    field({ label, type: 'color', value: shown, change: call('_chatPrefsSet', key, value, roomId) });
  const dialog = openDialog({
    id: dialogId,
    title: 'Chat appearance',
    width: 400,
    body: html`${colour('Accent', 'accent', accent)}${colour('Names', 'nameColor', nameColor || '#667085')}
      ${select({
        label: 'Spacing',
        value: density,
        choices: Object.keys(densities).map((key) => ({ value: key, label: key.replace(/^./, (first) => first.toUpperCase()) })),
        change: call('_chatPrefsSet', 'density', value, roomId),
      })}`,
    actions: html`${button({ label: 'Reset to default', press: call('_chatPrefsApply', defaults, roomId) })}
      ${button({ label: 'Done', kind: 'primary', more: { type: 'submit' } })}`,
  });
  onPressBeside(dialog, () => dialog.close());
}
