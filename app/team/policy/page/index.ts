import { ask } from '#core/page/ask.ts';
import { guardDownloads } from '#core/page/download.ts';
import { expose, on, wrap } from '#core/page/handlers.ts';
import { settingsCard } from '#core/page/settings-cards.ts';
import type { Config } from '#core/shared/config.ts';
import { exportsState } from '../shared/exports.ts';
import { lostState } from '../shared/lost.ts';
import * as handlers from './handlers.ts';
import { tellMet } from './met.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
const isInOrganization = ({ claimedOrgId, orgId }: Config): boolean => Boolean(claimedOrgId || orgId);

settingsCard({
  tab: 'security',
  label: 'Rules for this computer',
  icon: 'shield',
  open: async (place) => (await import('./policy-card.ts')).openPolicy(place),
});

settingsCard({
  tab: 'security',
  label: 'Company sign-in',
  icon: 'key',
  open: async (place) => (await import('./sso-card.ts')).openSso(place),
});

settingsCard({
  tab: 'security',
  label: 'Organization backups',
  icon: 'archive',
  isFor: isInOrganization,
  open: async (place) => (await import('./vault/card.ts')).openVault(place),
});

settingsCard({
  tab: 'security',
  label: 'Who meets the policy',
  icon: 'users',
  isFor: isInOrganization,
  open: async (place) => (await import('./compliance-card.ts')).openCompliance(place),
});

guardDownloads(async () => {
  const answer = await ask(exportsState, {});
  if (answer.ok && !answer.off) return true;
  on.showToast({ kind: 'error', title: 'The file was not saved', msg: answer.ok ? answer.off : answer.error });
  return false;
});

/** The server refuses data while the policy is not met: whoever meets that is told why. */
async function noticeGate(answer: Response): Promise<void> {
  const { policy } = (await answer.json()) as { policy?: boolean };
  if (policy) await on._zvPolicyCheck();
}
/** Once this computer has erased itself, each of its windows says so and keeps nothing either. */
async function lookErased(): Promise<void> {
  const answer = await ask(lostState, {});
  if (answer.ok && answer.wiped) (await import('./lost/erased.ts')).showErased(answer.wiped);
}
setTimeout(lookErased, 4000);
setInterval(lookErased, 60_000);

wrap('fetch', 'security policy', (before) => async (input, init) => {
  const answer = await before(input, init);
  if (answer.status === 423) void noticeGate(answer.clone());
  if (answer.status === 410) void lookErased();
  return answer;
});

setTimeout(() => {
  tellMet();
  void on._zvPolicyCheck();
}, 1500);
