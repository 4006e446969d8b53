import { ask } from '#core/page/ask.ts';
import { say, sayBriefly, typed } from '#core/page/form-lines.ts';
import { expose, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, field } from '#core/page/kit.ts';
import type { Config } from '#core/shared/config.ts';
import { ownName } from '#core/shared/self.ts';
import { readConfig, writeConfig } from '../../shared/config-routes.ts';
import { _wrAvatarPick, _wrAvatarRemove, drawPhoto } from './photo.ts';

const status = 'identitySaveStatus';

export async function openOwn(place: HTMLElement): Promise<void> {
  const config = await ask(readConfig, {});
  if ('error' in config) throw new Error(String(config.error));
  place.innerHTML = drawOwn(config).text;
  place.querySelector('form')?.addEventListener('submit', (submit) => {
    submit.preventDefault();
    void on.saveIdentityConfig();
  });
}

function drawOwn(config: Config): Html {
  const { orgName, companyName } = config;
  const name = ownName(config);
  return card({
    title: 'You',
    body: html`<div id="cfgPhoto" class="row">${drawPhoto(name, config.avatar)}</div>
      <form>
        ${field({ label: 'Name', value: name, more: { id: 'cfgCallerName', autocomplete: 'name' } })}
        ${field({ label: 'Company', value: orgName || companyName, more: { id: 'cfgCompanyName', autocomplete: 'organization' } })}
        <div class="acts">${button({ label: 'Save', kind: 'primary', more: { type: 'submit' } })}</div>
      </form>
      <p id="${status}" class="says" role="status"></p>`,
  });
}

/** Older parts of the settings know the name and the company by a second key each. */
export async function saveIdentityConfig(): Promise<void> {
  const [name, company] = [typed('cfgCallerName'), typed('cfgCompanyName')];
  const answer = await ask(writeConfig, { callerName: name, userName: name, companyName: company, orgName: company });
  if (!answer.ok) return say(status, `Save failed: ${answer.error}`, 'late');
  sayBriefly(status, '✓ Saved', 2500);
  void on._navDrawMe();
  const photo = document.getElementById('cfgPhoto');
  if (photo) photo.innerHTML = drawPhoto(name, photo.querySelector('img')?.src).text;
}

interface Own {
  saveIdentityConfig: typeof saveIdentityConfig;
  _wrAvatarPick: typeof _wrAvatarPick;
  _wrAvatarRemove: typeof _wrAvatarRemove;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose({ saveIdentityConfig, _wrAvatarPick, _wrAvatarRemove } satisfies Own);
