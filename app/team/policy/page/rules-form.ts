// The fields of an organization's rules, as its settings and its setup show them. Each names them by a prefix of its own.
import { isTicked, typed } from '#core/page/form-lines.ts';
import { html, type Html } from '#core/page/html.ts';
import { checkbox, field, select } from '#core/page/kit.ts';
import { LEVEL_TEXT, LEVELS } from '../shared/leaving.ts';
import type { OrgSecurity } from '../shared/policy.ts';
import { googleIssuer, type ShownSettings, type SsoSettings } from '../shared/sso.ts';

export function controlsHtml(prefix: string, { requireDiskEncryption, requireAppLock, blockExports, offboard }: OrgSecurity): Html {
  const tick = (id: string, label: string, checked: boolean): Html => checkbox({ label, checked, more: { id: prefix + id } });
  return html`<div class="policy-form">${tick('Disk', 'The disk must be encrypted', requireDiskEncryption)}
    ${tick('Lock', 'App Lock must have a passphrase', requireAppLock)}
    ${tick('Exports', 'No exports: data stays in the app', blockExports)}
    ${select({ label: 'A deactivated seat’s app', value: offboard, choices: LEVELS.map((value) => ({ value, label: LEVEL_TEXT[value] })), more: { id: `${prefix}Offboard` } })}</div>`;
}
export const controlsOf = (prefix: string): OrgSecurity => ({
  requireDiskEncryption: isTicked(`${prefix}Disk`),
  requireAppLock: isTicked(`${prefix}Lock`),
  blockExports: isTicked(`${prefix}Exports`),
  offboard: (typed(`${prefix}Offboard`) || 'release') as OrgSecurity['offboard'],
});

export function signInHtml(prefix: string, redirectUri: string, settings: ShownSettings | null, usualDays: number): Html {
  const { issuer, clientId, hasSecret, required = true, recheckDays = usualDays, calendar, mail, directory } = settings ?? {};
  const tick = (id: string, label: string, checked: boolean | undefined): Html =>
    checkbox({ label, checked: checked === true, more: { id: prefix + id } });
  return html`<div class="policy-form"><p class="hint">Register this address with your provider: <span class="num">${redirectUri}</span></p>
    ${field({ label: 'Issuer', value: issuer, more: { id: `${prefix}Issuer`, placeholder: googleIssuer } })}
    ${field({ label: 'Client ID', value: clientId, more: { id: `${prefix}Client` } })}
    ${field({ label: 'Client secret', type: 'password', more: { id: `${prefix}Secret`, placeholder: hasSecret ? 'Unchanged' : 'Only if your provider asks for one', autocomplete: 'new-password' } })}
    ${field({ label: 'Ask again after days', type: 'number', value: recheckDays, more: { id: `${prefix}Days`, min: 1, max: 365 } })}
    ${tick('Required', 'Members must be signed in', required)}
    <p class="hint">Only with Google as the provider:</p>
    ${tick('Mail', 'Also connects Gmail', mail)}
    ${tick('Calendar', 'Also connects Google Calendar', calendar)} ${tick('Directory', 'Also reads the company’s directory', directory)}</div>`;
}
export const signInOf = (prefix: string, usualDays: number): SsoSettings => ({
  issuer: typed(`${prefix}Issuer`),
  clientId: typed(`${prefix}Client`),
  clientSecret: typed(`${prefix}Secret`),
  required: isTicked(`${prefix}Required`),
  recheckDays: Number.parseInt(typed(`${prefix}Days`), 10) || usualDays,
  calendar: isTicked(`${prefix}Calendar`),
  mail: isTicked(`${prefix}Mail`),
  directory: isTicked(`${prefix}Directory`),
});
