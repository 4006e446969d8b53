// What can be done with an event's page, on the record's page and in the list of event pages.
import { ask } from '#core/page/ask.ts';
import { atWork, sayDone } from '#core/page/at-work.ts';
import { copyText } from '#core/page/copy-text.ts';
import { on } from '#core/page/handlers.ts';
import { counted } from '#core/shared/counted.ts';
import type { Route } from '#core/shared/route.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import {
  deleteEventPage,
  publishEvent,
  pullRegistrations,
  resetViews,
  sendPageLink,
  tellGuests,
  unpublishEvent,
} from '../../shared/routes.ts';
import { isLive } from '../../shared/room.ts';
import { _evtRooms, eventPagesChanged } from '../pages/list.ts';
import { mailPicture, pendingPictures, settlePictures } from '../look/pictures.ts';
import { emailing, wantNoMail } from './deleting.ts';
import { _epRoom, readAgain, toldOf, untoldGuests } from './open-page.ts';
import { saveEventCard } from './page-card.ts';

type Button = HTMLButtonElement | null;

const mostNamed = 8;

const openId = (): string => on._entityDetailState?.id ?? '';

/** Says on the button what it does, and in a toast why it failed. */
async function pressed<Sent, Answer extends { ok: true }>(
  button: Button,
  busy: string,
  failure: string,
  route: Route<Sent, Answer>,
  sent: Sent,
): Promise<Answer | undefined> {
  const rest = atWork(button, busy);
  const answer = await ask(route, sent);
  rest();
  if (answer.ok) return answer;
  on.showToast({ kind: 'error', title: failure, msg: answer.error });
  return undefined;
}

export async function _epSave(button: Button): Promise<void> {
  const rest = atWork(button, 'Saving…');
  const isSaved = await saveEventCard();
  rest();
  if (isSaved) on.showToast({ kind: 'success', title: 'Event saved' });
}

export async function _epPublish(button: Button): Promise<void> {
  const recordId = openId();
  const wasLive = _epRoom !== null && isLive(_epRoom);
  const rest = atWork(button, 'Publishing…');
  const isSaved = await saveEventCard();
  rest();
  const pictures = pendingPictures();
  const mailImage = pictures.headerImage ? await mailPicture(pictures.headerImage) : undefined;
  const sent = { recordId, ...pictures, ...(mailImage && { mailImage }) };
  const answer = isSaved && (await pressed(button, 'Publishing…', 'Not published', publishEvent, sent));
  if (!answer) return;
  settlePictures(pictures);
  const [title, next] = wasLive
    ? ['The event page is updated', undefined]
    : ['The event page is live', 'Copy its link from the card, and send it to your guests.'];
  on.showToast({ kind: answer.warning ? 'warning' : 'success', title, msg: answer.warning ?? next });
  void readAgain();
  if (answer.withoutLink) await sendLink(recordId, answer.withoutLink);
}

async function sendLink(recordId: string, count: number): Promise<void> {
  const line = `You invited ${counted(count, 'person', 'people')} before the page was up.`;
  if (!(await on.showConfirm('Email them the page’s link?', [line], 'Email them'))) return;
  const answer = await pressed(null, '', 'Not sent', sendPageLink, { recordId });
  if (!answer) return;
  const { sent, missed } = answer;
  if (sent.length) on.showToast({ kind: 'success', title: 'The link is sent', msg: `To ${sent.join(', ')}.` });
  if (missed.length) on.showToast({ kind: 'warning', title: 'Not written to', msg: missed.join(', ') });
}

async function pull(button: Button, after: () => unknown): Promise<void> {
  const answer = await pressed(button, 'Pulling…', 'Pull failed', pullRegistrations, {});
  if (!answer) return;
  const { imported = 0, unregistered = 0, total = 0 } = answer;
  const left = unregistered > 0 ? ` · ${unregistered} unregistered` : '';
  on.showToast({ kind: 'success', title: 'Pulled', msg: `${counted(imported, 'new registration')}${left} of ${total} upstream` });
  await after();
}
export const _epPull = (button: Button): Promise<void> => pull(button, readAgain);
export const _eventRoomPull = (button: Button): Promise<void> => pull(button, eventPagesChanged);

const quoted = (title: string | undefined): string => (title ? ` “${title}”` : '');

async function unpublish(button: Button, id: string, title: string | undefined, more: string, after: () => unknown): Promise<void> {
  const line =
    'The public link stops working. The event record, its registrations and its leads are all kept, and you can publish again any time.';
  if (!(await on.showConfirm(`Stop sharing${quoted(title)}?`, [line], 'Stop sharing'))) return;
  const answer = await pressed(button, '…', 'Could not stop sharing', unpublishEvent, { id });
  if (!answer) return;
  const pulled = answer.pulled > 0 ? `${counted(answer.pulled, 'registration')} pulled in first.` : '';
  if (answer.warning) on.showToast({ kind: 'warning', title: 'Taken down here', msg: answer.warning });
  else on.showToast({ kind: 'success', title: 'Stopped sharing', msg: pulled ? pulled + more : 'Publish again whenever you like.' });
  await after();
}
export const _epPageUnpublish = (button: Button, roomId: string): Promise<void> =>
  unpublish(button, roomId, _epRoom?.title, ' Publish again whenever you like.', readAgain);
export const _eventRoomUnpublish = (id: string, button: Button): Promise<void> =>
  unpublish(button, id, _evtRooms.find((room) => room.id === id)?.title, '', eventPagesChanged);

async function deletePage(button: Button, id: string, title: string | undefined, keepRecord: true | undefined): Promise<void> {
  const rest = keepRecord ? '. The event record itself stays.' : ' and the page leaves this list.';
  const question = `Delete the registration page${quoted(title)}?`;
  if (!(await on.showConfirm(question, [`The public link stops accepting registrations${rest}`], 'Delete'))) return;
  const answer = await pressed(button, '…', 'Delete failed', deleteEventPage, { id, ...(keepRecord && { keepRecord }) });
  if (!answer) return;
  if (answer.warning) on.showToast({ kind: 'warning', title: 'Page removed from your list', msg: answer.warning });
  else on.showToast({ kind: 'success', title: 'Page deleted' });
  await (keepRecord ? readAgain() : eventPagesChanged());
}
export const _epPageDelete = (button: Button, roomId: string): Promise<void> => deletePage(button, roomId, _epRoom?.title, true);
export const _eventRoomDelete = (id: string, button: Button): Promise<void> =>
  deletePage(button, id, _evtRooms.find((room) => room.id === id)?.title, undefined);

export async function _eventRoomCopy(id: string, button: Element | null): Promise<void> {
  const room = _evtRooms.find((one) => one.id === id) ?? (_epRoom?.id === id ? _epRoom : undefined);
  if (room?.url && (await copyText(room.url)) && button) sayDone(button, '✓ Copied');
}

export async function _epLinkName(id: string, linkName: string | undefined): Promise<void> {
  if (await on._linkNameAsk('event', id, linkName)) await readAgain();
}

export async function _epCopyRegLink(given: Element | null, link: string): Promise<void> {
  if (!(await copyText(link))) return;
  if (given) sayDone(given, '✓', 1200);
  on.showToast({ kind: 'success', title: 'Personal link copied', msg: 'Registrations through it are credited to this person.' });
}

/** Writes to those who registered before the event moved or was called off. */
export async function _epTellGuests(recordId: string, button: Button): Promise<void> {
  const names = untoldGuests.map((guest) => displayName('lead', guest));
  const more = names.length > mostNamed && `and ${names.length - mostNamed} more`;
  const known = _epRoom?.guestsKnow;
  const lines = [
    [...names.slice(0, mostNamed), more].filter(Boolean).join(', '),
    known ? toldOf(known) : 'They registered before the change.',
  ];
  if (!(await on.showConfirm(`Email ${counted(names.length, 'guest')} what has changed?`, lines, 'Email them'))) return;
  const answer = await pressed(button, 'Writing…', 'Not told', tellGuests, { recordId });
  if (!answer) return;
  const { told, untold = [] } = answer;
  const msg = told ? 'The emails leave with the next scheduled ones.' : 'Nobody had registered before the change.';
  const title = emailing(told);
  if (untold.length) on.showToast({ kind: 'warning', title, msg: wantNoMail(untold) });
  else on.showToast({ kind: 'success', title, msg });
  void readAgain();
}

export async function _epViewsReset(recordId: string): Promise<void> {
  const line = 'Views start counting again from now. The count before the reset is kept in a note on the event.';
  if (!(await on.showConfirm('Reset page views?', [line], 'Reset views'))) return;
  const answer = await pressed(null, '', 'Not reset', resetViews, { recordId });
  if (!answer) return;
  on.showToast({ kind: 'success', title: 'Views reset', msg: `${answer.was} before the reset — counting from zero now.` });
  void readAgain();
}
