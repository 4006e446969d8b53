import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { openMenu, type MenuEntry } from '#core/page/kit/menu.ts';
import { singularInSentence } from '#book/records/shared/type-label.ts';
import { primaryContact } from '../../shared/people-routes.ts';

/** Makes a contact the company's primary one, or leaves it without any when it is that already. */
export async function _setPrimaryContact(companyId: string, contactId: string): Promise<void> {
  const page = on._entityDetailState;
  const next = String(page?.record['primaryContactId'] ?? '') === contactId ? '' : contactId;
  const answer = await ask(primaryContact, { companyId, contactId: next });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'The primary contact was not changed', msg: answer.error });
  if (page) page.record = { ...page.record, primaryContactId: next };
  await on._entityDetailRefresh();
}

/** What can be done with one person of the open record. */
export function _entityContactMenu(button: Element, contactId: string): void {
  const page = on._entityDetailState;
  if (!page) return;
  const name = button.closest('.li')?.querySelector('.two .cut')?.textContent ?? '';
  const isPrimary = page.record['primaryContactId'] === contactId;
  const star: MenuEntry[] =
    page.type === 'company'
      ? [
          {
            label: isPrimary ? 'No longer the primary contact' : 'Make primary contact',
            icon: 'star',
            run: () => _setPrimaryContact(page.id, contactId),
          },
        ]
      : [];
  openMenu(
    button,
    [
      { label: 'Open', icon: 'contact', run: () => on._entityOpenContact(contactId) },
      { label: 'Email addresses', icon: 'mail', run: () => on._contactEmailsModal(contactId) },
      { label: 'LinkedIn', icon: 'user', run: () => on.showLinkedInFromContact(contactId) },
      { label: 'Picture', icon: 'image', run: () => on._zvContactPhoto(contactId) },
      ...star,
      'line',
      {
        label: `Take off this ${singularInSentence(page.type, on._edtDef(page.type))}`,
        icon: 'unlink',
        run: () => on._entityUnlinkContact(contactId),
      },
      { label: 'Delete contact', icon: 'trash', danger: true, run: () => on._entityDeleteContact(contactId, name) },
    ],
    name,
  );
}
