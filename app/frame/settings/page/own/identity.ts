import { ask } from '#core/page/ask.ts';
import { call } from '#core/page/handlers.ts';
import { rewriteInto } from '#core/page/form-lines.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, facts } from '#core/page/kit.ts';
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

const opener = 'cfgIdentOpen';
/** What nobody can publish or share without is asked for by its name, until it is done. */
const openerLabel = (verified: boolean): string => (verified ? 'Sharing identity…' : 'Verify your address…');

export function identityOpener(): Html {
  return button({ label: openerLabel(false), kind: 'line', press: call('openOnboarding', true), more: { id: opener } });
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
  document.getElementById(opener)?.replaceChildren(openerLabel(verified));
  document.getElementById('cfgIdentStatus')?.setAttribute('class', verified ? 'ok' : 'soon');
}
