/** What every card of the settings does to read and to save. A card sends only the keys that it shows. */
import { ask } from '#core/page/ask.ts';
import { changedSince } from '#core/page/changed-fields.ts';
import { say, sayBriefly } from '#core/page/form-lines.ts';
import type { Config, ConfigChange } from '#core/shared/config.ts';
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

/** Notes what the form with the line `status` says once it is drawn: of that, only what differs later is saved. */
export function _cfgShown(status: string, given: ConfigChange): void {
  shown.set(status, given);
}

/** Saves, and says in the line `status` what came of it. */
export async function _cfgSave(
  change: ConfigChange,
  status: string,
  { saved = '✓ Saved', ms, failed = 'Save failed' }: SaveWords = {},
): Promise<boolean> {
  const answer = await ask(writeConfig, changedSince(shown.get(status), change));
  if (answer.ok && shown.has(status)) shown.set(status, { ...shown.get(status), ...change });
  if (!answer.ok) say(status, `${failed}: ${answer.error}`, 'late');
  else if (ms) sayBriefly(status, saved, ms);
  else say(status, saved, 'ok');
  return answer.ok;
}
