import { ask } from '#core/page/ask.ts';
import { call, checked } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, card, toggle } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { readConfig, writeConfig } from '#frame/settings/shared/config-routes.ts';
import { rebuildSpotlight } from '../../shared/mac.ts';

/** Writes anew what the Mac's search finds companies and people by, and says how it went. */
export async function _zvSpotlightRebuild(): Promise<void> {
  const answer = await ask(rebuildSpotlight, {});
  if (!answer.ok) showToast({ kind: 'error', title: 'Could not write the stubs', msg: answer.error });
  else if ('disabled' in answer)
    showToast({ kind: 'info', title: 'Spotlight stubs are off', msg: 'Turn them on in Settings → Vault (spotlightStubs).' });
  else
    showToast({
      kind: 'success',
      title: 'Spotlight stubs written',
      msg: `${answer.companies} companies, ${answer.contacts} contacts → ${answer.root}`,
    });
}

/** Stubs that are switched on are written at once, and those that are switched off taken away. */
export async function _zvSpotlightSwitch(spotlightStubs: boolean): Promise<void> {
  const answer = await ask(writeConfig, { spotlightStubs });
  if (!answer.ok) showToast({ kind: 'error', title: 'That was not saved', msg: answer.error });
  else if (spotlightStubs) await _zvSpotlightRebuild();
  else await ask(rebuildSpotlight, {});
}

export async function openSpotlight(place: HTMLElement): Promise<void> {
  const config = await ask(readConfig, {});
  if ('error' in config) throw new Error(String(config.error));
  place.innerHTML = card({
    title: 'Vault: Spotlight stubs',
    actions: button({ label: 'Write them again', small: true, press: call('_zvSpotlightRebuild') }),
    body: html`${toggle({ label: 'Find accounts and people in Spotlight', checked: config.spotlightStubs === true, change: call('_zvSpotlightSwitch', checked) })}
      <p class="hint">On a Mac, zovira writes a small file for each of them, which the system’s search finds and opens here.</p>`,
  }).text;
}
