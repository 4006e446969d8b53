import { ask } from '#core/page/ask.ts';
import { typed } from '#core/page/form-lines.ts';
import { expose, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, field, select, textArea } from '#core/page/kit.ts';
import type { Config, ConfigChange } from '#core/shared/config.ts';
import { onMac } from '#core/page/on-mac.ts';
import { ownName } from '#core/shared/self.ts';
import { identity } from '../../shared/identity.ts';
import { _cfgRead, _cfgSave, _cfgShown } from '../form.ts';
import { _loadIdentityIntoSettings, identityLines, identityOpener } from './identity.ts';
import { _wrAvatarRemove, drawPhoto } from './photo.ts';

const status = 'identitySaveStatus';
const mailApps = [
  { value: '', label: 'The computer’s own' },
  { value: 'outlook', label: 'Outlook' },
  { value: 'mail', label: 'Apple Mail' },
];

export async function openOwn(place: HTMLElement): Promise<void> {
  const [config, known] = await Promise.all([_cfgRead(), ask(identity, {})]);
  place.innerHTML = drawOwn(config).text;
  // A name that only one of its keys has reaches the other with the next save.
  const { callerName = '', userName = '', companyName = '', orgName = '' } = config;
  _cfgShown(status, { ...given(), callerName, userName, companyName, orgName });
  place.querySelector('form')?.addEventListener('submit', (submit) => {
    submit.preventDefault();
    void on.saveIdentityConfig();
  });
  await _loadIdentityIntoSettings(known);
}

function drawOwn(config: Config): Html {
  const { orgName, companyName } = config;
  const name = ownName(config);
  const roles = on._packRoles ?? [];
  return card({
    title: 'You',
    body: html`<div id="cfgPhoto" class="row">${drawPhoto(name, config.avatar)}</div>
      <form>
        ${field({ label: 'Name', value: name, more: { id: 'cfgCallerName', autocomplete: 'name' } })}
        ${field({ label: 'Title', value: config.userTitle, more: { id: 'cfgUserTitle', list: 'cfgUserTitleList', placeholder: roles[0] } })}
        <datalist id="cfgUserTitleList">${roles.map((role) => html`<option value="${role}"></option>`)}</datalist>
        ${field({ label: 'Phone', type: 'tel', value: config.userPhone, more: { id: 'cfgUserPhone' } })}
        ${field({ label: 'Work address', type: 'email', value: config.fromEmail, hint: 'Invitations to it are yours too. Mail goes out from the mailbox under Integrations.', more: { id: 'cfgFromEmail', placeholder: config.gmailEmail } })}
        ${onMac && select({ label: 'Mail program', value: config.preferredMailApp, choices: mailApps, more: { id: 'cfgPreferredMailApp' } })}
        ${field({ label: 'Company', value: orgName || companyName, more: { id: 'cfgCompanyName', autocomplete: 'organization' } })}
        ${field({ label: 'Its website', value: config.companyUrl, more: { id: 'cfgCompanyUrl' } })}
        ${textArea({ label: 'What it does', rows: 2, value: config.companyDescription, more: { id: 'cfgCompanyDesc' } })}
        <div class="acts">${button({ label: 'Save', kind: 'primary', more: { type: 'submit' } })}</div>
      </form>
      <p id="${status}" class="says" role="status"></p>
      ${identityLines()}
      <div class="acts">${identityOpener()}</div>`,
  });
}

/** What the form says. Older parts of the settings know the name and the company by a second key each. */
function given(): ConfigChange {
  const [name, company] = [typed('cfgCallerName'), typed('cfgCompanyName')];
  const person = { callerName: name, userName: name, userTitle: typed('cfgUserTitle'), userPhone: typed('cfgUserPhone') };
  const mail = { fromEmail: typed('cfgFromEmail'), preferredMailApp: typed('cfgPreferredMailApp') };
  const firm = { companyName: company, orgName: company, companyUrl: typed('cfgCompanyUrl'), companyDescription: typed('cfgCompanyDesc') };
  return { ...person, ...mail, ...firm };
}

export async function saveIdentityConfig(): Promise<void> {
  const name = typed('cfgCallerName');
  if (!(await _cfgSave(given(), status, { ms: 2500 }))) return;
  void _loadIdentityIntoSettings();
  void on._navDrawMe();
  const photo = document.getElementById('cfgPhoto');
  if (photo) photo.innerHTML = drawPhoto(name, photo.querySelector('img')?.src).text;
}

interface Own {
  saveIdentityConfig: typeof saveIdentityConfig;
  _wrAvatarRemove: typeof _wrAvatarRemove;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose({ saveIdentityConfig, _wrAvatarRemove } satisfies Own);
