import '#core/page/shared-reads.ts';
import { expose, on, wrap } from '#core/page/handlers.ts';
import { reloadAtOnce } from '#core/page/leaving.ts';
import { settingsCard } from '#core/page/settings-cards.ts';
import * as handlers from './handlers.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
settingsCard({
  tab: 'security',
  label: 'App Lock',
  also: 'change password passcode pin',
  icon: 'lock',
  open: async (place) => (await import('./lock-card/index.ts')).openLock(place),
});
settingsCard({
  tab: 'security',
  label: 'Keys of this install',
  icon: 'key',
  open: async (place) => (await import('./keys-card.ts')).openKeys(place),
});

/** A locked server answers every read with 423. So does an organization's policy, which has a screen of its own. */
async function noticeLock(answer: Response): Promise<void> {
  const { locked, policy } = (await answer.json()) as { locked?: boolean; policy?: boolean };
  if (locked && !policy) await on._lockShowOverlay();
}

/** The page is loaded anew and meets the lock, with nothing behind it that could be uncovered. */
wrap('onEvent', 'app lock', (before) => (event) => (event.type === 'app_lock' ? reloadAtOnce() : before(event)));

wrap('fetch', 'app lock', (before) => async (input, init) => {
  const answer = await before(input, init);
  if (answer.status === 423) void noticeLock(answer.clone());
  return answer;
});
settingsCard({
  tab: 'integrations',
  sub: 'advanced',
  label: 'Ingest token',
  icon: 'lock',
  open: async (place) => (await import('./ingest-card.ts')).openIngest(place),
});
