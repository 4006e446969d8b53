// The line in the security settings that says how much of an organization is set up, and leads on.
import { call } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, card } from '#core/page/kit.ts';
import { done, maySetUp, readStanding, STEPS } from './standing.ts';

const id = 'zvOrgSetupStrip';

/** Adds it before the organization's policy, or draws it anew. */
export async function mountStrip(): Promise<void> {
  const before = document.getElementById('zvSsoOrgCard');
  if (!before) return;
  const standing = await readStanding();
  document.getElementById(id)?.remove();
  if (!maySetUp(standing) || !before.isConnected) return;
  const steps = done(standing);
  const count = steps.filter(Boolean).length;
  const isWhole = count === STEPS.length;
  const words = isWhole
    ? 'Sign-in, backups, controls and people are all in place.'
    : `${count} of 4 in place: ${STEPS.map((name, at) => `${steps[at] ? '✓ ' : ''}${name}`).join(' · ')}`;
  const press = button({
    label: isWhole ? 'Review' : count ? 'Continue' : 'Start',
    kind: isWhole ? 'line' : 'primary',
    press: call('_zvOrgSetup'),
  });
  const drawn = card({
    title: 'Set up your organization',
    actions: press,
    body: html`<p>${words}</p>`,
    more: { id, 'data-cfg-tab': 'security' },
  });
  before.insertAdjacentHTML('beforebegin', drawn.text);
}
