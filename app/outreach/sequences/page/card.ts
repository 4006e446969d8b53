/** On a record's page: where its people stand in their sequences, and whether a contact may be texted. */
import { hasTextConsent } from '#book/contacts/shared/contact-status.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { bulkUpdate } from '#book/records/shared/bulk-routes.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { ask } from '#core/page/ask.ts';
import { call, element } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, empty, row } from '#core/page/kit.ts';
import { registerSection } from '#core/page/sections.ts';
import { showToast } from '#core/page/toast.ts';
import { unread } from '#core/page/unread-card.ts';
import { _buildEmailVarMap, _sub } from '#mail/templates/shared/merge-variables.ts';
import { asContact } from '../shared/as-contact.ts';
import { activeStatuses, hasStatus } from '../shared/scheduled-email.ts';
import { failed } from './parts.ts';
import { wordsOf, type QueueRow } from './queue/cells.ts';
import { readQueue } from './queue/queue.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    /** The steps that wait for the record's people; absent when they could not be read. */
    waitingSteps?: QueueRow[];
  }
}

function chipOf(contactId: string, state: string): Html {
  const [words, tone] = state === 'stop' ? ['Texts: STOP', 'late'] : state === 'ok' ? ['Texts OK', 'ok'] : ['Texts: not asked', 'muted'];
  const title = state === 'stop' ? 'They texted STOP' : 'Whether the text steps of sequences may go to this number';
  const onclick = call('_ctTextConsentToggle', contactId, state, element);
  return html`<button${attributes({ type: 'button', class: 'chip', title, onclick })}><span class="${tone}">${words}</span></button>`;
}

export function _ctTextConsentChip(contact: Contact): Html {
  return chipOf(contact.id, contact.textOptOut ? 'stop' : hasTextConsent(contact) ? 'ok' : 'none');
}

export async function _ctTextConsentToggle(contactId: string, state: string, chip: Element): Promise<void> {
  if (state === 'stop') return;
  const agrees = state !== 'ok';
  const change = agrees ? ({ mode: 'set', value: 'yes' } as const) : ({ mode: 'clear', value: '' } as const);
  // A text of theirs counts as consent too, so taking it back clears both.
  for (const field of agrees ? ['textConsent'] : ['textConsent', 'textConsentAt']) {
    const answer = await ask(bulkUpdate, { type: 'contact', ids: [contactId], field, ...change });
    if (!answer.ok || answer.failed) return failed('Texts', (answer.ok ? answer.results[0]?.error : answer.error) || 'could not save');
  }
  if (chip.isConnected) chip.outerHTML = chipOf(contactId, agrees ? 'ok' : 'none').text;
  const [title, msg] = agrees
    ? ['Texts OK', 'Sequence text steps may go to this number.']
    : ['Texts: not asked', 'Text steps will skip this person.'];
  showToast({ kind: 'success', title, msg });
}

const isPerson = (type: string): boolean => type === 'contact' || type === 'lead';

/** `person` is whose page it stands on; an account's names whom each step is for. */
function stepRow(step: QueueRow, person: object | undefined): Html {
  const { id, who, status, dueAt, sequenceName, stepNum, totalSteps } = step;
  return row({
    title: (person && _sub(wordsOf(step), _buildEmailVarMap({ contact: person }), '', { into: 'text' })) || who,
    detail: `${sequenceName} · step ${stepNum}/${totalSteps}`,
    figure: status === 'paused' ? html`<span class="soon">paused</span>` : nearDay(dueAt),
    press: call('schedPreview', id),
    ...(status === 'paused' && { actions: button({ label: 'Resume', small: true, press: call('resumeScheduledItem', id) }) }),
  });
}

registerSection({
  type: 'sequences',
  label: 'Sequences',
  desc: 'Who is in a sequence, and which steps are still to come',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 4, h: 3 },
  only: 'work',
  tables: ['scheduled_email'],
  async loadEntity({ type, id }) {
    const rows = await readQueue({ type: 'sequence', ...(isPerson(type) ? { contactId: id } : { accountId: id }) });
    return { waitingSteps: rows.filter((step) => hasStatus(step, activeStatuses)) };
  },
  headerActions({ type, record, waitingSteps = [] }) {
    // Only a contact can be enrolled by hand.
    if (type === 'lead') return '';
    if (type === 'contact' && waitingSteps.length) return button({ label: 'Unenroll', small: true, press: call('_entityUnenrollSelf') });
    const emails = type === 'contact' ? [firstText(record, 'email')].filter(Boolean) : [];
    return button({ label: 'Enroll', icon: 'plus', small: true, press: call('_openEntityEngageModal', 'enroll', emails) });
  },
  renderEntity({ type, record, waitingSteps }) {
    if (!waitingSteps) return unread('The sequences', 'sequences');
    const person = type === 'lead' ? asContact(record) : type === 'contact' ? record : undefined;
    // Of an account's people, the next step of each.
    const shown = person ? waitingSteps : [...Map.groupBy(waitingSteps, ({ contactId }) => contactId).values()].map(([next]) => next!);
    const none = !person ? 'Nobody here is in a sequence.' : record['status'] === 'unenrolled' ? 'Unenrolled.' : 'Not in a sequence.';
    return html`${shown.length ? shown.map((step) => stepRow(step, person)) : empty({ text: none })}${type === 'contact' && html`<p id="entitySeqStatus" role="status"></p>`}`;
  },
});
