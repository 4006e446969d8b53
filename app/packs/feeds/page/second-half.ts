import { call, wrap } from '#core/page/handlers.ts';
import { settingsCard } from '#core/page/settings-cards.ts';
import { dismissToast, showToast } from '#core/page/toast.ts';

settingsCard({
  tab: 'integrations',
  sub: 'crm',
  label: 'MLS feeds',
  icon: 'home',
  open: async (place) => (await import('./feeds-card.ts')).openFeeds(place),
});

/** The feeds of which a notice told that their credential is taken no more. */
const told = new Set<string>();

wrap('onEvent', 'feeds whose credential has run out', (before) => (event) => {
  before(event);
  if (event.type !== 'feed_answered') return;
  const { id, label, refused } = event;
  const notice = `feedRefused-${id}`;
  if (!refused) return void (told.delete(id) && dismissToast(notice));
  if (told.has(id)) return;
  told.add(id);
  showToast({
    id: notice,
    kind: 'error',
    title: `No listings come from ${label}`,
    msg: `It takes the credential of this feed no more. ${refused}`,
    persistent: true,
    actionLabel: 'MLS feeds',
    onclickJs: call('_handleCmdNavigation', { page: 'config', tab: 'integrations', sub: 'crm' }),
  });
});
