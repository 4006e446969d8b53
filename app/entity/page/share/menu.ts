import { on } from '#core/page/handlers.ts';
import { type MenuItem, openMenu } from '#core/page/kit.ts';
import { singularLabel } from '#records/shared/type-label.ts';
import { nameOf } from '../name.ts';
import { neighbours } from '../neighbours.ts';
import type { PageState } from '../page-state.ts';

type Open = Pick<PageState, 'type' | 'id' | 'record'>;
const vcard = 'vCard (.vcf)';

/** The ways to hand the open record to somebody; those that nothing here can go are left out. */
function ways({ type, id, record }: Open): MenuItem[] {
  const noun = singularLabel(type, on._edtDef(type)).toLowerCase();
  const name = nameOf(record, id);
  const { openShareAccountModal: share, _zvZoneLaunch: launch, _zvToContactsApp: toContacts, _zvExportChip: chip } = neighbours;
  const all: (MenuItem | false | undefined)[] = [
    share && { label: 'Share with a teammate', detail: `they get the ${noun} in zovira, live for both of you`, icon: 'share', run: () => share(type, id, name.replaceAll('"', '')) },
    launch && type === 'company' && { label: 'Publish a Zone', detail: 'a link they open in any browser: the plan, comments, next steps', icon: 'globe', run: () => launch(id) },
    toContacts && /mac/i.test(navigator.userAgent) && { label: 'Add to Contacts', detail: 'add or update it in the Mac Contacts app', icon: 'contact', run: () => toContacts(type, id, name) },
    chip && { label: vcard, detail: 'click to save, or drag into Contacts, Mail or the Finder', icon: 'download' },
    { label: 'Email it', detail: `a new mail with the ${noun}’s name, phone and address`, icon: 'mail', run: () => on._zvShareEmail() },
  ];
  return all.filter((one) => typeof one === 'object');
}

let closedAt = 0;

/** Opens the ways to share the open record under a button; pressing the button again closes them. */
export function _edShare(pressed?: Element): void {
  const open = on._entityDetailState;
  // The press that closed the menu must not open it again.
  if (!open || performance.now() - closedAt < 200) return;
  const items = ways(open);
  const menu = openMenu(pressed ?? document.getElementById('edShare') ?? document.body, items, 'Share');
  menu.addEventListener('toggle', (change) => change.newState === 'closed' && (closedAt = performance.now()));
  const card = menu.querySelector<HTMLElement>(`[data-at="${items.findIndex(({ label }) => label === vcard)}"]`);
  if (card) neighbours._zvExportChip?.(card, { type: open.type, id: open.id });
}
