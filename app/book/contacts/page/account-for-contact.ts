import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { madeIn } from '#book/records/shared/own-life.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import { moveContact } from '../shared/people-routes.ts';

/** An account that a notice offers to make, for a contact whose company is not on file. */
export interface PendingAccount {
  name: string;
  contactId?: string;
}
declare module '#core/page/handlers.ts' {
  interface Handlers {
    /** Set by whoever shows the notice; whoever makes the account takes it. */
    _edCoCreatePend: PendingAccount | null;
  }
}
Object.assign(window, { _edCoCreatePend: null });

/** Makes the account that was offered, files its contact there and opens it. */
export async function _edCoCreateGo(): Promise<void> {
  const { name = '', contactId } = on._edCoCreatePend ?? {};
  on._edCoCreatePend = null;
  const wanted = name.trim();
  if (!wanted) return;
  const answer = await ask(saveRecord, { type: 'company', record: { name: wanted, ...madeIn(on._zvUiMode(), 'company') } });
  const id = answer.ok ? (answer.id ?? answer.record?.id) : undefined;
  if (!id)
    return void on.showToast({
      kind: 'error',
      title: 'Could not create the account',
      msg: (!answer.ok && answer.error) || 'no id came back',
    });
  const moved = contactId ? await ask(moveContact, { contactId, toCompanyId: id }) : undefined;
  if (moved?.ok === false)
    on.showToast({ kind: 'warning', title: `Created ${wanted}`, msg: `The contact could not be linked to it: ${moved.error}` });
  else on.showToast({ kind: 'success', title: `Created ${wanted}`, msg: moved && 'The contact is linked to it now.' });
  await on.openCompanyById(id);
  await on._entityDetailRefresh();
}
