/** Events and meetings that are found in mail and in marked texts. */
import { addToContextMenu } from '#core/page/context-menu.ts';
import { expose, later, type LaterOf, type Loader, loader } from '#core/page/handlers.ts';
import * as atOnce from './at-once.ts';
import { remindOfMeetings } from './reminders.ts';
import { offerEvents } from './selection.ts';

const saving: Loader<typeof import('./save.ts')> = loader(() => import('./save.ts'));
const ofSaving = [
  '_evtCtxCal',
  '_evtCtxParse',
  '_evtCtxSave',
  '_evtListCal',
  '_evtListDelete',
  '_evtListEdit',
  '_evtListNew',
  '_evtListOpen',
  '_evtListToggle',
  '_evtPick',
  '_evtPickOpen',
  '_evtSaveDo',
  '_evtSaveOpen',
] as const;
const one: Loader<typeof import('./event.ts')> = loader(() => import('./event.ts'));
const ofOne = ['_evtAddToCal', '_evtBlockHtml', '_evtFmtWhen', '_evtInsertEvent'] as const;
const inMail: Loader<typeof import('./in-mail.ts')> = loader(() => import('./in-mail.ts'));
const ofMail = [
  '_inboxEventsPick',
  '_inboxMeetMenu',
  '_inboxTakeChange',
  '_inboxTakeProposed',
  '_meetAddToActivities',
  '_meetIcsDownload',
] as const;

type AtOnce = typeof atOnce;
type Saving = LaterOf<typeof saving, (typeof ofSaving)[number]>;
type One = LaterOf<typeof one, (typeof ofOne)[number]>;
type InMail = LaterOf<typeof inMail, (typeof ofMail)[number]>;
declare module '#core/page/handlers.ts' {
  interface Handlers extends AtOnce, Saving, One, InMail {}
}
expose({ ...later(saving, ofSaving), ...later(one, ofOne), ...later(inMail, ofMail) });
expose(atOnce);

addToContextMenu(offerEvents);
document.addEventListener('inbox-opened', () => void inMail().then(({ showFound }) => showFound()));
remindOfMeetings();
