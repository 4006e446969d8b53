import { route, type Route } from '#core/shared/route.ts';
import { ask } from './ask.ts';
import { on, wrap } from './handlers.ts';
import { goTo } from './panels.ts';

const markRead: Route<{ seenAt: string }, object> = route('POST', '/api/share/mark-read');

/** The product's mark leads to what colleagues shared, while something waits there. */
export const _zvLogoToShare: { waiting(): boolean; open(): Promise<void> } = {
  waiting: () => Boolean(on._shareGreen),
  async open() {
    await on._loadShareInbox?.().catch((error: unknown) => console.warn('[shares]', error));
    await ask(markRead, { seenAt: on._shareLatest ?? '' });
    goTo('shared');
    on.refreshShareStatus?.();
  },
};

wrap('_inboxFooterMailClick', 'shares', (before) => () => {
  if (_zvLogoToShare.waiting()) void _zvLogoToShare.open();
  else before();
});
