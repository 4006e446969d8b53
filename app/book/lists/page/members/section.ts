import { ask } from '#core/page/ask.ts';
import { type Loader, loader } from '#core/page/handlers.ts';
import { registerSection } from '#core/page/sections.ts';
import { unread } from '#core/page/unread-card.ts';
import { linksChanged } from '#core/shared/records.ts';
import { type ListMembers, listMembers } from '../../shared/member-routes.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    lmMembers?: ListMembers['members'];
    lmWanted?: ListMembers['wanted'];
    lmEvents?: ListMembers['events'];
    lmOthers?: number;
    lmOthersByView?: number;
    lmUnread?: boolean;
  }
}

export const membersCode: Loader<typeof import('./functions.ts')> = loader(() => import('./functions.ts'));

registerSection({
  type: 'list_members',
  label: 'Members',
  fits: ['custom'],
  desc: 'Who is on the list, and ways to find more',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 7, h: 8 },
  tables: ['contact', linksChanged],
  async loadEntity({ id }) {
    const [answer] = await Promise.all([ask(listMembers, { recordId: id }), membersCode()]);
    const none = { members: [], wanted: [], events: [], others: 0, othersByView: 0 };
    const { members, wanted, events, others, othersByView } = answer.ok ? answer : none;
    return { lmMembers: members, lmWanted: wanted, lmEvents: events, lmOthers: others, lmOthersByView: othersByView, lmUnread: !answer.ok };
  },
  // A list of accounts is not empty.
  count: ({ lmMembers, lmOthers, lmOthersByView, lmUnread }) =>
    lmMembers?.length || (lmOthers || lmOthersByView || lmUnread ? undefined : lmMembers?.length),
  headerActions: (context) => membersCode.loaded?.membersHead(context) ?? '',
  renderEntity(context) {
    if (context.lmUnread) return unread('The members', 'list_members');
    membersCode.loaded?.showMembersOf(context.id);
    return membersCode.loaded?.drawMembers(context) ?? '';
  },
  afterRender(_context, root) {
    membersCode.loaded?.searchByEnter(root);
    membersCode.loaded?._lmRestorePanels();
  },
});
