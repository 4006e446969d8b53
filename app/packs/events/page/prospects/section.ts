// Whom an event means to invite, on its page.
import { ask } from '#core/page/ask.ts';
import { expose, later, type LaterOf, type Loader, loader } from '#core/page/handlers.ts';
import { registerSection } from '#core/page/sections.ts';
import { unread } from '#core/page/unread-card.ts';
import {
  attendingCompanies,
  type AttendingCompany,
  eventProspects,
  type Prospects,
  type Prospect,
  type ToFind,
} from '../../shared/prospects.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    evPros?: Prospect[];
    evProsSeq?: string;
    evProsUninv?: string[];
    evWanted?: ToFind[];
    evProsRemoved?: number;
    evLists?: Prospects['lists'];
    evAttending?: AttendingCompany[];
    evProsUnread?: boolean;
  }
}

const code: Loader<typeof import('./functions.ts')> = loader(() => import('./functions.ts'));
const names = [
  '_epAttendAdd',
  '_epAttendContacts',
  '_epAttendFile',
  '_epAttendFromReport',
  '_epAttendList',
  '_epAttendPickReport',
  '_epAttendPost',
  '_epAttendRemove',
  '_epListLink',
  '_epListPick',
  '_epListUnlink',
  '_epNearRenderResults',
  '_epProsRenderResults',
  '_epProsRerender',
  '_epProsRestorePanels',
  '_epProspectAdd',
  '_epProspectAddAll',
  '_epProspectAddNear',
  '_epProspectClearAll',
  '_epProspectEnrollAll',
  '_epProspectFile',
  '_epProspectMutate',
  '_epProspectNearby',
  '_epProspectRemove',
  '_epProspectResetInvites',
  '_epProspectResetRemoved',
  '_epProspectSearch',
  '_epWantedClearAll',
  '_epWantedRemove',
  '_epWantedResolve',
] as const;
type Own = LaterOf<typeof code, (typeof names)[number]>;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(later(code, names));

registerSection({
  type: 'event_invited',
  label: 'Prospects',
  desc: 'Whom to invite, the lists they come from, and the companies attending',
  category: 'event',
  defaultSize: { w: 7, h: 4 },
  fits: ['event'],
  tables: ['scheduled_email', 'lead'],
  recordFields: ['eventProspects', '_prospectsRemoved', '_wantedGone'],
  async loadEntity({ id }) {
    const [found, attending] = await Promise.all([
      ask(eventProspects, { recordId: id }),
      ask(attendingCompanies, { recordId: id }),
      code(),
    ]);
    const { prospects, inviteSeqId, uninvitedIds, wanted, removedCount, lists } = found.ok
      ? found
      : { prospects: [], inviteSeqId: '', uninvitedIds: [], wanted: [], removedCount: 0, lists: [] };
    return {
      evPros: prospects,
      evProsSeq: inviteSeqId,
      evProsUninv: uninvitedIds,
      evWanted: wanted,
      evProsRemoved: removedCount,
      evLists: lists,
      evAttending: attending.ok ? attending.companies : [],
      evProsUnread: !found.ok,
    };
  },
  count: ({ evPros, evProsUnread }) => (evProsUnread ? undefined : evPros?.length),
  headerActions: (context) => code.loaded?.prospectsHead(context) ?? '',
  renderEntity(context) {
    if (context.evProsUnread) return unread('The prospects', 'event_invited');
    code.loaded?.showsProspectsOf(context);
    return code.loaded?.drawProspects(context) ?? '';
  },
  afterRender: (_context, root) => code.loaded?.afterProspects(root),
});
