/** When a new install is asked for the user's line of work. */
import { ask } from '#core/page/ask.ts';
import { packList } from '#packs/registry/shared/pack.ts';
import { readConfig } from '#frame/settings/shared/config-routes.ts';

/** The news of a release were on the screen while this waited: no more are to come. */
export let _zvSetupWaited = false;

const showsNews = (): boolean => document.getElementById('zvWhatsNew') !== null;

/** Whether the question is still to be asked. An install with a pack has answered, wherever that pack came from. */
export async function _zvSetupShouldShow(): Promise<boolean> {
  if (new URLSearchParams(location.search).get('setup') === '1') return true;
  const config = await ask(readConfig, {});
  if ('error' in config || config.setupPackSkipped || config.setupPackChosen) return false;
  const answer = await ask(packList, {});
  return answer.ok && answer.packs.length > 0 && !answer.packs.some(({ installed, inUse }) => installed || inUse);
}

export async function _zvSetupOpen(force: boolean = false): Promise<void> {
  if (!force && (showsNews() || !(await _zvSetupShouldShow()))) return;
  await (await import('./index.ts')).openSetup(force);
}

const newsWait = { ms: 2000, most: 60 };
/** News never come to an install that is still to be asked, so the first screen is all that is waited for. */
const firstWait = { ms: 1400, most: 1 };

/** Opens the question once nothing else is on the screen. */
export function _zvSetupWhenFree(tries: number = 0): void {
  const again = (ms: number): unknown => setTimeout(() => _zvSetupWhenFree(tries + 1), ms);
  if (showsNews()) {
    _zvSetupWaited = true;
    if (tries <= newsWait.most) again(newsWait.ms);
  } else if (!_zvSetupWaited && tries < firstWait.most) again(firstWait.ms);
  else void _zvSetupOpen(false);
}
