import { ask } from '#core/page/ask.ts';
import { rewriteInto } from '#core/page/form-lines.ts';
import { html, type Html } from '#core/page/html.ts';
import { facts } from '#core/page/kit.ts';
import type { Refused } from '#core/shared/route.ts';
import { identity, type Identity } from '../../shared/identity.ts';

const lines = {
  cfgIdentEmail: 'Address',
  cfgIdentStatus: 'Status',
  cfgIdentOrg: 'Organization',
  cfgIdentInstall: 'This install',
  cfgVersion: 'Version',
};

export function identityLines(): Html {
  return facts(Object.entries(lines).map(([id, name]) => [name, html`<span id="${id}"></span>`]));
}

/** Fills the lines of My Info; what can't be read leaves them as they were. */
export async function _loadIdentityIntoSettings(known?: Identity | Refused): Promise<void> {
  const answer = known ?? (await ask(identity, {}));
  if ('error' in answer) return;
  const { userEmail, verified, installId, orgName, orgDomain, orgId, appVersion } = answer;
  const domain = orgDomain || orgId;
  const texts: Record<keyof typeof lines, string> = {
    cfgIdentEmail: userEmail || '(not set)',
    cfgIdentStatus: verified ? 'Verified' : 'Not verified',
    cfgIdentOrg: orgName && domain ? `${orgName} (${domain})` : orgName || domain || '(not set)',
    cfgIdentInstall: installId || '—',
    cfgVersion: appVersion || '—',
  };
  for (const [id, text] of Object.entries(texts)) rewriteInto(id, html`${text}`);
  document.getElementById('cfgIdentStatus')?.setAttribute('class', verified ? 'ok' : 'soon');
}
