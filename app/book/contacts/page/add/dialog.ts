import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, on, value } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, field, openDialog, sectionHead, waitingRows } from '#core/page/kit.ts';
import { offerToShare } from '#core/page/offer-to-share.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import type { AnyRecord, TableName } from '#core/shared/records.ts';
import { typedAddress } from '#core/shared/typed-recipients.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { recordLinks } from '#book/records/shared/link-routes.ts';
import { displayName, personName } from '#book/records/shared/record-name.ts';
import { oneRecord, saveRecord } from '#book/records/shared/record-routes.ts';
import { likelyScore, preCheck } from '#book/records/shared/review-routes.ts';
import { employerAt } from '../../shared/employer.ts';
import { companyContacts } from '../../shared/people-routes.ts';
import { namedBy } from './pasted.ts';
import { _ecPickHave, _ecPickSearch, putOnRecord } from './pick.ts';

/** Notes who is on the record now, so that nobody is offered twice. */
async function noteWhoIsHere(type: string, id: string, record: AnyRecord): Promise<void> {
  _ecPickHave.clear();
  if (type !== 'company') _ecPickHave.add(firstText(record, 'contactId'));
  const answer = type === 'company' ? await ask(companyContacts, { companyId: id }) : await ask(recordLinks, { id });
  if (answer.ok) for (const { entityId } of answer.links) _ecPickHave.add(entityId);
}

function typed(dialog: ParentNode, id: string): string {
  return dialog.querySelector<HTMLInputElement>(`#${id}`)?.value.trim() ?? '';
}

const personFields = ['ecFirst', 'ecLast', 'ecEmail', 'ecTitle'];
const isBegun = (dialog: ParentNode): boolean => personFields.some((id) => typed(dialog, id));

/** The name of the person on file whom a new one repeats; empty where there is none, or the user was told so. */
async function likeOne(dialog: HTMLDialogElement, person: { firstName: string; lastName: string; email: string }): Promise<string> {
  const typedNow = JSON.stringify(person);
  const answer = dialog.dataset['told'] === typedNow ? undefined : await ask(preCheck, { entityType: 'contact', record: person });
  const known = answer?.ok ? answer.duplicates.find(({ score }) => score >= likelyScore) : undefined;
  if (known) dialog.dataset['told'] = typedNow;
  return known ? displayName('contact', known.record) || known.name : '';
}

/** Gives the sentence that says why the person could not be added; empty once they are. */
async function add(dialog: HTMLDialogElement, type: string, id: string, record: AnyRecord): Promise<string> {
  const [first, last, pasted, jobTitle] = personFields.map((name) => typed(dialog, name)) as [string, string, string, string];
  const { first: firstName, last: lastName } = namedBy(first, last, pasted);
  const email = typedAddress(pasted);
  if (!firstName && !lastName && !email) return 'A name or an email address is needed.';
  if (email && !isFullAddress(email)) return 'That is no full email address.';
  const known = await likeOne(dialog, { firstName, lastName, email });
  if (known) {
    _ecPickSearch(type, id, known);
    return `${known} is on file already. Pick them above, or press Add again for somebody else.`;
  }
  const answer = await ask(saveRecord, {
    type: 'contact',
    record: { firstName, lastName, email, jobTitle, ...employerAt(type, { ...record, id }) },
  });
  if (!answer.ok && 'dupe' in answer) {
    _ecPickSearch(type, id, answer.dupe.name);
    return `${answer.error} Pick them above.`;
  }
  if (!answer.ok) return answer.error;
  const linked = type === 'company' ? { ok: true as const } : await putOnRecord(type, id, answer.id);
  if (!linked.ok) return `The contact was made, but not put on this record: ${linked.error}`;
  const label = personName({ firstName, lastName }) || email;
  if (type === 'partner') {
    const person = { id: answer.id, firstName, lastName, email, jobTitle, company: firstText(answer.record, 'company') };
    offerToShare({ accountId: id, rootType: type, kind: 'contacts', entityType: 'contact', record: person, label });
  }
  on.showToast({ kind: 'success', title: `${label} was added` });
  return '';
}

/** Offers everybody on file, and a form for somebody new. */
export async function openAddContact(type: string, id: string): Promise<void> {
  const page = on._entityDetailState;
  const stored = page?.id === id ? page : await ask(oneRecord, { type: type as TableName, id });
  const record = 'record' in stored ? stored.record : { id };
  const search = field({
    label: 'Search all contacts',
    bare: true,
    input: call('_ecPickSearch', type, id, value),
    more: { placeholder: 'Search all contacts', type: 'search', autofocus: true },
  });
  const form = html`<div class="form">
    ${field({ label: 'First name', over: true, more: { id: 'ecFirst' } })}${field({ label: 'Last name', over: true, more: { id: 'ecLast' } })}
    ${field({ label: 'Email', over: true, more: { id: 'ecEmail' } })}${field({ label: 'Role', over: true, more: { id: 'ecTitle' } })}
  </div><p class="late" id="ecWhy" role="alert"></p>`;
  const dialog = openDialog({
    title: 'Add a contact',
    width: 480,
    body: html`${search}<div class="wide"><div id="ecPickList" class="pick-list">${waitingRows({ rows: 6 })}</div>${sectionHead({ title: 'Somebody new' })}${form}</div>`,
    actions: [button({ label: 'Done', more: { id: 'ecDone' } }), button({ label: 'Add', kind: 'primary', more: { type: 'submit' } })],
  });
  keepsTyped(dialog, () => isBegun(dialog));
  dialog.querySelector('#ecDone')?.addEventListener('click', () => {
    if (isBegun(dialog)) dialog.querySelector('form')?.requestSubmit();
    else dialog.close();
  });
  let isAdding = false;
  dialog.querySelector('form')?.addEventListener('submit', (sent) => {
    sent.preventDefault();
    // Enter in the search has nothing to add.
    if (isAdding || document.activeElement?.matches('[type=search]')) return;
    isAdding = true;
    const rest = atWork(dialog.querySelector<HTMLButtonElement>('button[type=submit]'), 'Adding…');
    void add(dialog, type, id, record).then(async (why) => {
      isAdding = !why;
      rest();
      const place = dialog.querySelector('#ecWhy');
      if (place) place.textContent = why;
      if (why) return;
      dialog.close();
      await on._entityReloadRecord();
    });
  });
  await noteWhoIsHere(type, id, record);
  // Somebody may have begun to type meanwhile.
  _ecPickSearch(type, id, dialog.querySelector<HTMLInputElement>('[type=search]')?.value ?? '');
}
