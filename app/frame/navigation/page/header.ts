import { ask } from '#core/page/ask.ts';
import { fill, place } from '#core/page/frame.ts';
import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { icon } from '#core/page/icons/icon.ts';
import { iconButton } from '#core/page/kit/button.ts';
import { keyHint } from '#core/page/kit/marks.ts';
import { onMac } from '#core/page/on-mac.ts';
import { avatar } from '#core/page/kit/portrait.ts';
import type { Config } from '#core/shared/config.ts';
import { ownName } from '#core/shared/self.ts';
import { readConfig } from '#frame/settings/shared/config-routes.ts';

function portraitOf(config: Config): Html {
  const { userEmail = '', avatar: picture } = config;
  const name = ownName(config) || userEmail;
  return html`<button type="button" class="me" title="Settings (${onMac ? '⌘' : 'Ctrl '},)" onclick="${call('goPanel', 'config')}">
    ${avatar({ name: name || '?', picture, size: 24, single: true })}<span class="unseen">${name} Settings</span>
  </button>`;
}

/** Shows the person whose app this is as the settings know them now. */
export async function _navDrawMe(): Promise<void> {
  const config = await ask(readConfig, {});
  const shown = document.querySelector('#topTools .me');
  if (shown && !('error' in config)) shown.outerHTML = portraitOf(config).text;
}

/** In a plain browser only the server can be stopped. */
const stopsAll = /\b(zovira|electron)\//i.test(navigator.userAgent) ? 'Shut down zovira' : 'Stop the zovira server';

/** The find field and the row's fixed end: the mode, and the person whose app this is. */
export function drawHeader(config: Config): void {
  const find = html`<button type="button" class="find" onclick="${call('_cmdkShow')}">
    ${icon('search', 's')}<span class="grow">Find anything</span>${keyHint(onMac ? '⌘K' : 'Ctrl K')}
  </button>`;
  const end = html`<button type="button" class="mode" id="zvModeToggle" onclick="${call('_zvModeToggle')}">
      <span data-mode="work">Work</span><span data-mode="life">Life</span>
    </button>
    ${portraitOf(config)}${iconButton({ label: stopsAll, icon: 'power', press: call('shutdownServer') })}`;
  fill('topFind', find);
  place('topTools').insertAdjacentHTML('beforeend', end.text);
}
