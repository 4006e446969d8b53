import './index.ts';
import { expose, on } from '#core/page/handlers.ts';
import './card/contacts-card.ts';
import { _entityContactObjs, type DirectoryEntry } from './card/directory.ts';
import './card/lead-origin.ts';
import './contacts.css';
import * as handlers from './handlers.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {
    /** The contact card shows its form, or the list of fields to choose from. */
    readonly _ctEdit: boolean;
    readonly _ctFieldsManage: boolean;
    /** The people of the account that is open. */
    readonly currentCompanyContacts: readonly DirectoryEntry[] | undefined;
  }
}
expose(handlers);
Object.defineProperties(window, {
  _ctEdit: { get: () => on._cardEditing('contact_details') === 'fields' },
  currentCompanyContacts: { get: () => (on._entityDetailState?.type === 'company' ? Object.values(_entityContactObjs) : undefined) },
  _ctFieldsManage: { get: () => on._cardEditing('contact_details') === 'choice' },
});
