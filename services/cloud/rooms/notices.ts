// The mails and pushes that the service sends of its own.
import { setTimeout as wait } from 'node:timers/promises';
import { generateRequestDetails, generateVAPIDKeys, type VapidKeys } from 'web-push';
import { makeOutsideFetch } from '#core/server/outbound/outside.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { cloudPaths } from '#core/shared/addresses.ts';
import { phrase } from '#core/shared/phrase.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { savedMail } from '#book/proposals/shared/quote-merge.ts';
import { namedBeside, type Act } from '#zones/hub/shared/acts.ts';
import { personalLink } from '#zones/hub/shared/addresses.ts';
import type { PublishOptions } from '#zones/hub/shared/operations.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import { linkedText } from '#zones/reader-page/shared/markdown.ts';
import { _zoneEmailFoot, capitals, mailButton, mailPage, muted, serviceLine } from '#zones/mails/shared/markup.ts';
import '#packs/homes/shared/zone-payload.ts';
import { Refusal, type Cloud } from '../cloud.ts';
import { sentFor, type CloudMail } from '../mail.ts';
import { invitedAs, viewersOf, type Reader } from './gate.ts';
import { hour, keptSecret, pageAddress, payloadOf, spend, type Room } from './room.ts';

export const leavePath: string = `${cloudPaths.roomBaseUrl}/leave`;
/** Anybody who has a link can ask for mail, so nobody can be flooded with it. */
const mailsToOne = { most: 6, perMs: hour };
const mailsOfRoom = { most: 60, perMs: hour };
/** Each holds all numbers, so a reader who saves after every field need not be heard each time. */
const mailsOfNumbers = { most: 4, perMs: hour };
/** How long an answer waits for what it sends; the rest goes on afterwards. */
const patienceMs = 10_000;
const outsideFetch = makeOutsideFetch();

export function titleOf({ title, companyName }: ZonePayload): string {
  return title || companyName || 'Shared workspace';
}

export function linkFor(cloud: Cloud, room: Room, ref: string): string {
  return ref ? personalLink(pageAddress(cloud, room), ref) : pageAddress(cloud, room);
}

/** Readers know the person who shared the page; what they answer goes there. */
function fromOwner({ sender }: Cloud, { owner }: Room, { sharedBy }: ZonePayload): CloudMail {
  return { ...sentFor(sender, sharedBy?.name || sharedBy?.company || ''), replyTo: owner };
}

const leaveWords = 'No more of these: ';

export function leaveLine(cloud: Cloud, leave: string): string {
  return `${leaveWords}${cloud.address}${leavePath}/${leave}`;
}

export function pushKeys(cloud: Cloud): VapidKeys {
  return JSON.parse(keptSecret(cloud, 'push keys', () => JSON.stringify(generateVAPIDKeys()))) as VapidKeys;
}

const isAddress = (text: string): boolean => /^https?:\/\/\S+$/.test(text);

function paragraph(text: string): string {
  const leave = text.startsWith(leaveWords) && text.slice(leaveWords.length);
  if (leave) return `<p style="font-size:12px"><a href="${xmlText(leave)}" style="${muted}">Unsubscribe</a></p>`;
  const lines = text
    .split('\n')
    .map((line) => (/^[^a-z]*[A-Z]{3}[^a-z]*$/.test(line) ? `<b style="${capitals}">${xmlText(line)}</b>` : linkedText(xmlText(line))));
  return `<p style="margin:12px 0">${lines.join('<br>')}</p>`;
}

/** The mail with its text laid out as well. The last address that stands alone is the page's; others are its writers'. */
function laidOut<Mail extends { subject: string; text: string }>(mail: Mail): Mail & { html: string } {
  const heading = `<h1 style="margin:0 0 12px;font-size:20px;line-height:1.3">${xmlText(mail.subject)}</h1>`;
  const paragraphs = mail.text.split('\n\n');
  const page = paragraphs.findLastIndex(isAddress);
  const laid = paragraphs.map((text, at) =>
    at === page ? `<p style="margin:20px 0">${mailButton('Open the page', text)}</p>` : paragraph(text),
  );
  return { ...mail, html: mailPage(heading + laid.join(''), 'notice') };
}

/** A mail that a reader asked for; they are told when it could not go. */
export async function mailReader(cloud: Cloud, room: Room, mail: CloudMail & { to: string; subject: string; text: string }): Promise<void> {
  spend(cloud, `mail to ${mail.to}`, mailsToOne);
  spend(cloud, `mail of ${room.token}`, mailsOfRoom);
  try {
    await cloud.sendMail({ ...fromOwner(cloud, room, payloadOf(cloud, room)), ...laidOut(mail) });
  } catch (error) {
    cloud.log(`[rooms] a mail was not sent: ${reasonOf(error)}`);
    throw new Refusal(502, 'The mail could not be sent. Check the address, and try again.');
  }
}

/** How many of these went out in good time. */
async function countSent(cloud: Cloud, sendings: (() => Promise<unknown>)[]): Promise<number> {
  let sent = 0;
  const all = sendings.map(async (send) => {
    try {
      await send();
      sent += 1;
    } catch (error) {
      cloud.log(`[rooms] a notice was not sent: ${reasonOf(error)}`);
    }
  });
  await Promise.race([Promise.all(all), wait(patienceMs, undefined, { ref: false })]);
  return sent;
}

async function push(cloud: Cloud, room: Room, { endpoint, keys }: { endpoint: string; keys: string }, message: object): Promise<void> {
  const vapidDetails = { subject: `mailto:${room.owner}`, ...pushKeys(cloud) };
  const subscription = { endpoint, keys: JSON.parse(keys) as { p256dh: string; auth: string } };
  const { method, headers, body } = generateRequestDetails(subscription, JSON.stringify(message), { vapidDetails, TTL: 86_400 });
  // The endpoint is whatever a reader sent.
  const answer = await outsideFetch(endpoint, { method, headers, body: new Uint8Array(body), signal: AbortSignal.timeout(patienceMs) });
  await answer.body?.cancel();
  if (answer.status === 404 || answer.status === 410) cloud.db.prepare('DELETE FROM room_devices WHERE endpoint = ?').run(endpoint);
  if (!answer.ok) throw new Error(`the push service answered ${answer.status}`);
}

type Notice = Partial<NonNullable<PublishOptions['notice']>> & Pick<PublishOptions, 'told'>;

export function tellSubscribers(cloud: Cloud, room: Room, payload: ZonePayload, { told, ...notice }: Notice): Promise<number> {
  const title = notice.title || `${titleOf(payload)} was updated`;
  const body = notice.body || `${payload.sharedBy?.name || 'The team'} added something new.`;
  const known = new Set(viewersOf(room).keys());
  for (const ref of cloud.db.prepare<[string], string>('SELECT ref FROM room_guests WHERE room = ?').pluck().all(room.token))
    known.add(ref);
  const subscribers = cloud.db
    .prepare<[string], { email: string; ref: string; leave: string }>('SELECT * FROM room_subscribers WHERE room = ?')
    .all(room.token)
    // Whoever was taken off the page hears no more of it, until they are back under a new link.
    .flatMap((one) => {
      const ref = !one.ref || known.has(one.ref) ? one.ref : invitedAs(room, one.email);
      return ref === undefined || told?.includes(one.email) ? [] : { ...one, ref };
    });
  const devices = cloud.db
    .prepare<[string], { endpoint: string; ref: string; keys: string }>('SELECT * FROM room_devices WHERE room = ?')
    .all(room.token)
    .filter(({ ref }) => !ref || known.has(ref));
  return countSent(cloud, [
    ...subscribers.map(
      ({ email, ref, leave }) =>
        () =>
          cloud.sendMail({
            to: email,
            ...fromOwner(cloud, room, payload),
            ...laidOut({ subject: title, text: `${body}\n\n${linkFor(cloud, room, ref)}\n\n${leaveLine(cloud, leave)}` }),
          }),
    ),
    ...devices.map((device) => () => push(cloud, room, device, { title, body, url: linkFor(cloud, room, device.ref) })),
  ]);
}

/** A request goes to the owner and to those of the zone's team that it names; one for a quote, or to see a home, to all who deal with them. */
export async function tellOwner(cloud: Cloud, { room, viewer }: Reader, act: Act): Promise<void> {
  const payload = payloadOf(cloud, room);
  const named = new Set(act.to?.map((one) => one.toLowerCase()));
  const team = (payload.team ?? []).filter(
    ({ name = '', email = '' }) => act.requested || named.has(email.toLowerCase()) || named.has(name.toLowerCase()),
  );
  const isToSee = act.kind === 'see';
  const more = isToSee ? (payload.requestTo ?? []) : [];
  const to = [...new Set([room.owner, ...team.flatMap(({ email }) => email?.toLowerCase() || []), ...more])];
  const did = isToSee ? `asked to see ${act.label}` : act.requested ? 'asked for a quote' : 'sent a request';
  const subject = `${act.name} ${did} in ${titleOf(payload)}`;
  const lines = [
    act.category,
    act.text,
    phrase('To: ', namedBeside(act, payload)),
    ...Object.entries(act.fields ?? {}).map(([label, value]) => `${label}: ${value}`),
  ];
  await countSent(cloud, [
    () => {
      spend(cloud, `requests of ${room.token}`, mailsOfRoom);
      return cloud.sendMail({
        to,
        replyTo: viewer?.email,
        ...laidOut({ subject, text: [...lines.filter(Boolean), '', pageAddress(cloud, room)].join('\n') }),
      });
    },
  ]);
}

/** Numbers that were saved and not sent yet are a buyer at work: the owner hears of them. */
export async function tellOfNumbers(cloud: Cloud, { room, viewer }: Reader, { name, fields = {}, changedKeys = [] }: Act): Promise<void> {
  const url = pageAddress(cloud, room);
  const notice = { name, title: titleOf(payloadOf(cloud, room)), url, fields, changedKeys };
  const mail = savedMail({
    ...notice,
    button: `<p>${mailButton('Open the Zone', url)}</p>`,
    foot: _zoneEmailFoot('numbers'),
    footText: `\n\n${serviceLine}`,
  });
  await countSent(cloud, [
    () => {
      spend(cloud, `numbers of ${room.token}`, mailsOfNumbers);
      return cloud.sendMail({ to: room.owner, replyTo: viewer?.email, ...mail });
    },
  ]);
}
