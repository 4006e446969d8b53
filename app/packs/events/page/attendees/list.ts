// The guests of an event as a file, or in a mail to whom the user picks.
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, field, textArea } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { request } from '#core/shared/route.ts';
import { systemMark } from '#book/records/shared/sheet-files.ts';
import { attendeeFile, sendAttendeeList } from '../../shared/attendee-list.ts';
import { drawAgain } from '../card/open-page.ts';
import { eventAttendees } from '../../shared/routes.ts';
import { typedAddresses } from '#core/shared/typed-recipients.ts';

/** The event whose list is being sent. */
export const _evAlState = { recId: '' };

function nameIn(disposition: string): string {
  const [, exact = ''] = /filename\*=UTF-8''([^;]+)/i.exec(disposition) ?? [];
  return exact ? decodeURIComponent(exact) : (/filename="?([^";]+)/i.exec(disposition)?.[1] ?? 'attendees.csv');
}

export async function _evAlDownload(pressed: HTMLButtonElement, recordId: string): Promise<void> {
  const rest = atWork(pressed, 'Building…');
  try {
    const answer = await fetch(request(attendeeFile, { recordId, mark: systemMark() }).path);
    if (!answer.ok) {
      const { error } = (await answer.json().catch(() => ({}))) as { error?: string };
      throw new Error(error || `HTTP ${answer.status}`);
    }
    const name = nameIn(answer.headers.get('content-disposition') ?? '');
    const href = URL.createObjectURL(await answer.blob());
    Object.assign(document.createElement('a'), { href, download: name }).click();
    setTimeout(() => URL.revokeObjectURL(href), 4000);
    showToast({ kind: 'success', title: 'Attendee list downloaded', msg: name });
  } catch (error) {
    showToast({ kind: 'error', title: 'Could not build the list', msg: (error as Error).message });
  }
  rest();
}

/** Opens the form: the team, the partners, the user, and a line for anybody else. */
export async function _evAlForm(recordId: string): Promise<void> {
  const [answer, settings] = await Promise.all([ask(eventAttendees, { recordId }), on._zvCfgEnsure()]);
  _evAlState.recId = recordId;
  const people = new Map(
    (answer.ok ? [...answer.attendees, ...answer.partners] : []).flatMap(({ name, email }) =>
      email ? [[email.toLowerCase(), name] as const] : [],
    ),
  );
  const own = (settings.userEmail ?? '').toLowerCase();
  if (own && !people.has(own)) people.set(own, 'You');
  const ticks = [...people].map(
    ([email, name]) =>
      html`<label class="event-tick"><input type="checkbox" class="evAlPick chk" value="${email}" /> ${name} <span class="muted">${email}</span></label>`,
  );
  on._roomMiniModal(
    'Email the attendee list',
    html`${ticks}
    ${field({ label: 'Other addresses', over: true, more: { id: 'evAlOther', placeholder: 'ann@example.com, bo@example.com' } })}
    ${textArea({ label: 'A message', over: true, rows: 3, more: { id: 'evAlMsg' } })}
    <p>${button({ label: 'Send', kind: 'primary', press: call('_evAlSend', element) })}</p>`,
  );
}

const isAddress = (typed: string): boolean => /^[^\s@]+@[^\s@]+\.[a-z]{2,}$/i.test(typed);

export async function _evAlSend(pressed: HTMLButtonElement): Promise<void> {
  const typed = (id: string): string => document.querySelector<HTMLInputElement>(`#${id}`)?.value ?? '';
  const others = typedAddresses(typed('evAlOther'));
  const wrong = others.filter((one) => !isAddress(one));
  if (wrong.length) return void showToast({ kind: 'warning', title: 'Check the address', msg: wrong.join(', ') });
  const to = [...[...document.querySelectorAll<HTMLInputElement>('.evAlPick:checked')].map(({ value }) => value), ...others];
  if (!to.length) return void showToast({ kind: 'warning', title: 'Pick at least one person', msg: 'Tick someone or type an address.' });
  const rest = atWork(pressed, 'Sending…');
  const answer = await ask(sendAttendeeList, { recordId: _evAlState.recId, to, message: typed('evAlMsg').trim(), mark: systemMark() });
  rest();
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Not sent', msg: answer.error });
  const { sent, failed, fileSkipped, file } = answer;
  const withoutFile = 'The list is in the email; the CSV didn’t attach until the event-mail relay is updated.';
  const msg = failed.length ? `Not sent: ${failed.join('; ')}` : fileSkipped ? withoutFile : `${file} attached.`;
  showToast({ kind: failed.length || fileSkipped ? 'warning' : 'success', title: `Attendee list sent to ${sent}`, msg });
  on._roomCloseMini();
  await drawAgain();
}
