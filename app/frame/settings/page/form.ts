/** What every card of the settings does to read and to save. A card sends only the keys that it shows. */
import { ask } from '#core/page/ask.ts';
import { changedSince } from '#core/page/changed-fields.ts';
import { say, sayBriefly } from '#core/page/form-lines.ts';
import type { Config, ConfigChange } from '#core/shared/config.ts';
import type { Refused } from '#core/shared/route.ts';
import { readConfig, writeConfig } from '../shared/config-routes.ts';

/** Throws where it can't be read: a card that is drawn empty would be saved empty. */
export async function _cfgRead(): Promise<Config> {
  const config = await ask(readConfig, {});
  if ('error' in config) throw new Error(String(config.error));
  return config;
}

export interface SaveWords {
  saved?: string;
  /** How long `saved` stands; until the next save when absent. */
  ms?: number;
  /** Stands before the server's reason. */
  failed?: string;
}

const shown = new Map<string, ConfigChange>();

/**
 * Notes what a form says once it is drawn: of that, only what differs later is saved. `form` is any name of its own, such as
 * its line. Whoever stores some of its settings by another way tells it those.
 */
export function _cfgShown(form: string, given: ConfigChange): void {
  shown.set(form, { ...shown.get(form), ...given });
}

/** Saves what was changed in a form; the rest of it may have another value since, by another window or a sign-in. */
export async function _cfgStore(form: string, given: ConfigChange): Promise<{ ok: true } | Refused> {
  const answer = await ask(writeConfig, changedSince(shown.get(form), given));
  if (answer.ok && shown.has(form)) shown.set(form, { ...shown.get(form), ...given });
  return answer;
}

/** `_cfgStore` for the form with the line `status`, which says what came of it. */
export async function _cfgSave(
  change: ConfigChange,
  status: string,
  { saved = '✓ Saved', ms, failed = 'Save failed' }: SaveWords = {},
): Promise<boolean> {
  const answer = await _cfgStore(status, change);
  if (!answer.ok) say(status, `${failed}: ${answer.error}`, 'late');
  else if (ms) sayBriefly(status, saved, ms);
  else say(status, saved, 'ok');
  return answer.ok;
}
