import { on } from '#core/page/handlers.ts';
import { type MenuEntry, type MenuItem, openMenu } from '#core/page/kit.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { singularInSentence } from '#book/records/shared/type-label.ts';
import { openRecord, type PageState } from '../page-state.ts';
import { lines } from './card-lines.ts';

type Open = Pick<PageState, 'type' | 'id' | 'record'>;

/** The ways to hand the open record to somebody in zovira, or to anybody with a browser. */
function liveWays({ type, id, record }: Open, noun: string): MenuItem[] {
  const name = (displayName(type, record) || id).replaceAll('"', '');
  const teammate: MenuItem = {
    id: 'edShare',
    icon: 'share',
    label: 'Share with a teammate or a partner',
    detail: `they get the ${noun} in zovira, live; a partner also gets your org and you as records`,
  };
  const zone: MenuItem = {
    id: 'edCompanyZone',
    icon: 'globe',
    label: 'Publish a Zone',
    detail: 'a link they open in any browser: the plan, comments, next steps',
  };
  const page: MenuItem = {
    id: 'edWorkZone',
    icon: 'handshake',
    label: 'Put it on a teammate’s page',
    detail: 'their Work Zone: the accounts you share, in any browser, kept current',
  };
  const portal: MenuItem = {
    id: 'edPortal',
    icon: 'send',
    label: 'Open a portal for them',
    detail: 'what you sell and your materials, in their own zovira',
  };
  return [
    { ...teammate, run: () => on.openShareAccountModal(type, id, name) },
    ...(/^(?:company|contact|opportunity|lead)$/.test(type) ? [{ ...page, run: () => on._tzOpen(id, type) }] : []),
    ...(type === 'company' ? [{ ...zone, run: () => on._zvZoneLaunch(id) }] : []),
    ...(type === 'company' ? [{ ...portal, run: () => on._portalNew(id, name) }] : []),
  ];
}

const meetingFile: MenuItem = {
  id: 'edIcs',
  icon: 'calendar',
  label: 'Calendar file (.ics)',
  detail: 'click to save, or drag into a calendar',
};

/** The ways that hand out the record's card. */
function cardWays({ type, id, record }: Open, noun: string): MenuItem[] {
  // An address book holds people and organisations, and no machine that nobody can reach; its state is whether it runs.
  const isReached = !/^(?:activity|opportunity|product)$/.test(type) && lines({ ...record, state: '' }).length > 1;
  const hasCard = /^(?:company|contact|lead|partner)$/.test(type) || isReached;
  const onMac = /mac/i.test(navigator.userAgent);
  const contacts: MenuItem = {
    id: 'edToContacts',
    icon: 'contact',
    label: 'Add to Contacts',
    detail: 'add or update it in the Mac Contacts app',
  };
  const card: MenuItem = {
    id: 'edVcf',
    icon: 'download',
    label: 'vCard (.vcf)',
    detail: 'click to save, or drag into Contacts, Mail or the Finder',
  };
  return [
    ...(hasCard && onMac ? [{ ...contacts, run: () => on._zvToContactsApp(type, id, displayName(type, record) || id) }] : []),
    ...(hasCard ? [card] : []),
    ...(type === 'activity' ? [meetingFile] : []),
    { icon: 'mail', label: 'Email it', detail: `a new mail with the ${noun}’s details`, run: () => on._zvShareEmail() },
  ];
}

function entriesFor(open: Open): MenuEntry[] {
  const noun = singularInSentence(open.type, on._edtDef(open.type));
  return [...liveWays(open, noun), ...cardWays(open, noun)];
}

/** Opens the ways to share the open record under a button; pressing the button again closes them. */
export function _edShare(pressed?: Element): void {
  const open = openRecord();
  const button = pressed instanceof HTMLButtonElement ? pressed : undefined;
  // The browser closes the menu by itself after this press.
  if (!open || button?.popoverTargetElement) return;
  const menu = openMenu(pressed ?? document.getElementById('edShareMenu') ?? document.body, entriesFor(open), 'Share', 'end');
  // Any sooner, the press that opens the menu would close it.
  if (button) setTimeout(() => Object.assign(button, { popoverTargetElement: menu, popoverTargetAction: 'hide' }));
  const file = menu.querySelector<HTMLElement>('#edVcf, #edIcs');
  if (file) on._zvExportChip(file, { kind: file.id === 'edIcs' ? 'ics' : 'vcard', type: open.type, id: open.id });
}
