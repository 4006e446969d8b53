import './index.ts';
import { expose, on } from '#core/page/handlers.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { type DirectoryEntry, openDirectory } from './card/directory.ts';
import './card/lead-origin.ts';
import './contacts.css';
import { hiddenOnRecord } from './details/hide-fields.ts';
import * as handlers from './handlers.ts';
import { _availableSequences } from './outreach/card.ts';

type Open = (AnyRecord & { companyId?: string; contactId?: string }) | null;

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {
    /** The contact card shows its form, or the list of fields to choose from. */
    readonly _ctEdit: boolean;
    readonly _ctFieldsManage: boolean;
    /** The people of the open record by their address; others may add to it. */
    readonly _entityContactObjs: ReturnType<typeof openDirectory>;
    /** The people of the account that is open. */
    readonly currentCompanyContacts: readonly DirectoryEntry[] | undefined;
    /** The account, or the person, whose page is on screen. */
    readonly currentCompany: Open | undefined;
    readonly currentContactDetail: Open | undefined;
    /** The fields that this one record hides. */
    readonly _hiddenFields: ReadonlySet<string> | undefined;
    readonly _availableSequences: typeof _availableSequences | undefined;
  }
}

function onScreen(type: 'company' | 'contact'): Open {
  // A view of it that is shared may show there.
  const page = on._edOwnedReturn ?? on._entityDetailState;
  if (page?.type !== type || !document.getElementById('viewEntityDetail')?.checkVisibility()) return null;
  const { id, record } = page;
  if (type === 'contact') return { ...record, id, contactId: id };
  return { ...record, id, companyId: id, name: firstText(record, 'companyName', 'name'), url: firstText(record, 'companyUrl', 'url') };
}

expose(handlers);
Object.defineProperties(window, {
  currentCompany: { get: () => onScreen('company'), configurable: true },
  currentContactDetail: { get: () => onScreen('contact'), configurable: true },
  _hiddenFields: { get: hiddenOnRecord, configurable: true },
  _availableSequences: { get: () => _availableSequences, configurable: true },
  _ctEdit: { get: () => on._cardEditing('contact_details') === 'fields' },
  _entityContactObjs: { get: openDirectory, configurable: true },
  currentCompanyContacts: { get: () => (on._entityDetailState?.type === 'company' ? Object.values(openDirectory()) : undefined) },
  _ctFieldsManage: { get: () => on._cardEditing('contact_details') === 'choice' },
});
