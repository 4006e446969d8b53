/** Whether the people of a meeting wrote to move or cancel it. */
import type { App } from '#core/server/app.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { domOf } from '#core/shared/domain.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { tableName } from '#core/shared/records.ts';
import { everyAddress, firstAddress } from '#core/shared/header-addresses.ts';
import type { Activity, RescheduleMail } from '#book/notes/shared/activity.ts';
import { answerIn, isOfOthers } from '#day/calendar/server/door.ts';
import { calledOffSubject, declinedSubject } from '#day/calendar/shared/called-off.ts';
import { mailIndex, mailReading } from '#mail/mailbox/server/door.ts';
import { _domainFromEmail } from '#mail/mailbox/shared/domain-from-email.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import type { IndexedMail } from '#mail/mailbox/shared/inbox-lists.ts';
import { timeOf, type AnyMail } from '#mail/mailbox/shared/message.ts';
import { replyPrefix } from '#mail/mailbox/shared/reading/languages.ts';
import { ownWords } from '#outreach/tracking/shared/intent.ts';
import { windowOf } from '../../shared/log.ts';

const day = 86_400_000;
/** Mail counts from so long before a meeting. */
const leadTime = 7 * day;

export interface People {
  /** Whole addresses, in lower case. */
  addresses: ReadonlySet<string>;
  domains: ReadonlySet<string>;
}

const siteFields = ['companyUrl', 'url', 'website', 'companyWebsite', 'domain', 'companyDomain', 'emailDomain'];

function workDomains(addresses: readonly unknown[]): string[] {
  const domains = addresses.map((address) =>
    domOf(address)
      .replace(/^[a-z][a-z\d+.-]*:\/\/(www\.)?/, '')
      .replace(/^@|:.*$/g, ''),
  );
  return domains.filter((domain) => /\.\p{L}{2,}$/u.test(domain) && !isFreeMail(domain));
}

/** Everyone at the meeting's account, its own contact and its guests. */
export async function whoFor({ store }: App, accountId: string, meeting: Activity): Promise<People> {
  const { contactId, entityType, entityId = '' } = meeting;
  const account: object = store.get('company', accountId) ?? store.get(tableName('partner'), accountId) ?? {};
  const own = store.get('contact', contactId || (entityType === 'contact' ? entityId : ''));
  const lead = entityType === 'lead' ? store.get('lead', entityId) : null;
  const theirs = accountId ? await store.findAny('contact', { companyId: [accountId], partnerId: [accountId] }) : [];
  const contacts = [...theirs, ...(own ? [own] : []), ...(lead ? [lead] : [])];
  const emails = contacts.map(({ email }) => firstAddress(email ?? '')).filter(Boolean);
  const { attendees, guests } = meeting as { attendees?: unknown; guests?: unknown };
  const invited = (JSON.stringify([attendees, guests]) ?? '').match(everyAddress) ?? [];
  return {
    addresses: new Set([...emails, ...invited.map((address) => address.toLowerCase())]),
    domains: new Set([
      ...workDomains(siteFields.map((field) => Reflect.get(account, field))),
      ...workDomains(emails.map(_domainFromEmail)),
    ]),
  };
}

const occasion = 'meeting|call|demo|chat|appointment|visit|session|conversation|catch-?up|time|slot|invite';
const theMeeting = rawLines`
  (?:
    (?:our|the|this|today['’]s|tomorrow['’]s|\w+day['’]s) (?:[\w-]+ ){0,2}?
    (?:(?:${occasion})\b|\d{1,2}(?::\d\d| ?[ap]m\b| o['’]clock|(?=\s*(?:[.,!?]|$))))
  )
`;
const someDay = String.raw`(?:on )?(?:today|tomorrow|\w+day)\b`;
const noMore = String.raw`(?=\s*(?:[.,!?–-]|$))`;
/** "To 50 seats" is none, nor "to next steps", and "by Friday" is when something is to be done. */
const toAnotherTime = rawLines`
  (?:
    (?:to|until|till) (?:
      an? (?:few|couple|hour|day|week|later|different)|
      (?:another|some other|next) (?:time|day|date|slot|week|month|mon|tue|wed|thu|fri|sat|sun)|later|
      (?:the )?(?:following|end|afternoon|morning)|tomorrow|mon|tues?|wed|thu|fri|sat|sun|
      \d(?!\d* [a-z]{4,}s\b(?<!minutes|hours|days|weeks))
    )|
    by (?:an? (?:few|couple|hour|day|week)|half an|(?:\d+|one|two|three) ?(?:min|h\b|hour|day|week))
  )
`;
const wishes = rawLines`
  (?:
    (?:can|could|may|might|shall|should) (?:we|you|i)|(?:need|have|had|want|like|love|hop(?:e|ing)|prefer|going) to|
    (?:possible|okay|ok|mind if we|best|able) to|chance (?:we|you|i) (?:can|could)|let['’]s|please|(?:do|would) you mind|must
  )
`;
const verbs = String.raw`(?:mov(?:e|ing)|push(?:ing)?|shift(?:ing)?|bump(?:ing)?|delay(?:ing)?|chang(?:e|ing)|cancel(?:l?ing)?|skip(?:ping)?)`;
const clock = String.raw`\d{1,2}(?::\d\d| ?[ap]m\b)`;
/** "Could we do 20 seats instead" is about something else. */
const anotherTime = rawLines`
  (?:(?:it|this|that|next|say|maybe|perhaps|on|at|around|sometime|the|${theMeeting}) ){0,3}
  (?:
    (?:
      today|tomorrow|tonight|noon|later|earlier|\w+day|mon|tues?|wed|thurs?|fri|\d{1,2}(?:st|nd|rd|th)|
      \d{1,2}(?= (?:instead|rather))|(?:another|different|next|following) (?:time|day|date|week|month)|morning|afternoon
    )\b|
    ${clock}
  )
`;
const notAble = rawLines`
  (?:
    can(?:['’]t|not| not| no longer)|(?:won['’]t|not) be able to|(?:i|we|and) (?:probably )?won['’]t|(?:not able|unable) to|
    not going to(?: be able to)?
  )
`;
/** Booking pages and careful people offer it: "If you need to reschedule", "Need to reschedule?". */
const offered = rawLines`
  (?<!
    \b(?:no|not|n['’]t) (?:need|have|want) to |\b(?:if you|you ever) (?:need|want|have|wish|would like|ever need) to |
    \b(?:happy|glad|feel free|for having) to |(?:^|[.!?\n]\s*)need to (?=[\w-]+\?)|\bcancel (?:or|[\/|]) |
    \b(?:thanks|thank you) for |\bflexib(?:le|ility) (?:in|with|about|on) )
`;

/** Phrases that ask to move or cancel a meeting; "can we move forward" asks for the opposite. */
const RESCHED = new RegExp(
  [
    rawLines`
      \b${wishes} (?:please |possibly |maybe |perhaps |just |pls )?${verbs}(?: back| out)? (?:
        ${theMeeting}(?! (?:forward|ahead|along|on(?! \w+day)|link|room|notes|agenda)\b)|
        (?:(?:it|this|that|us|\w+day)(?: back| out)? )?${toAnotherTime}|
        (?:it|this|that)${noMore}
      )
    `,
    rawLines`
      \b${offered}(?:re-?schedul(?:e|ing)|postpon(?:e|ing))\b
      
      (?! ?[\/|] ?cancel| last (?:time|week|month)\b| (?:payments?|deliver(?:y|ies)|shipments?|orders?)\b| (?:our|the|my|your) (?!(?:[\w-]+ ){0,2}?(?:${occasion})))
    `,
    String.raw`\bif we (?:re-?scheduled|postponed|moved|pushed)\b`,
    String.raw`\b(?:find|pick|try|suggest|propose|do|look for) (?:an?other|a new|a different|some other) (?:time|day|date|slot)\b`,
    rawLines`
      \b(?:
        (?:can|could|may|shall) (?:we|you) (?:do|start|meet|talk|speak|make it)|we could (?:do|meet|talk|speak|make it)|would|does|
        are you (?:free|available)|(?:how|what) about
      ) ${anotherTime}(?: [^.?!\n]{1,30})? (?:instead|rather)\b
    `,
    String.raw`\b(?:can|could|may|shall) we make it ${anotherTime}`,
    String.raw`\b${wishes} cancel (?:today|tomorrow|\w+day)\b|\b(?:(?:have|need|going) to|must) cancel${noMore}`,
    rawLines`
      \b${notAble} (?:
        make (?:it(?! (?:work|happen|any|cheaper|better|faster)\b)|${someDay}|${theMeeting}|${clock})|
        (?:do|meet(?: with)?(?: you)?) ${someDay}|attend(?: ${theMeeting}| ${someDay}|${noMore})|
        join(?: us| you| ${theMeeting}| ${someDay}|${noMore})
      )
    `,
    String.raw`\b(?:to|will|['’]ll) miss ${theMeeting}|\b(?:sorry|apologi[sz]e|apologies)[^.?!\n]{0,20} miss(?:ed|ing) ${theMeeting}`,
    rawLines`
      ${theMeeting}[^.?!\n]{0,40} (?:
        (?:won['’]t|will not|can['’]t|cannot) (?:take place|happen|go ahead)|
        (?:has been|have been|is|was|(?:has|needs|will need) to be|must be) (?:called off|cancell?ed|postponed|re-?scheduled)
      )\b
    `,
    String.raw`\brain ?check on (?:it|this|${someDay}|${theMeeting})`,
    String.raw`\b(?:today|tomorrow|\w+day) (?:(?:doesn['’]t|does not|won['’]t) work (?:for me |for us )?any ?more|no longer (?:works|suits))\b`,
    // In other languages the verb may stand at the end.
    rawLines`
      (?<!\p{L})(?:\p{L}+s)?(?:termin|treffen|meeting|gespräch|telefonat|call|besprechung|besuch)\b(?![^.,!?\n]{0,60}\bnicht )
      [^.,!?\n]{0,60} (?:verschieben|verlegen|absagen|vertagen|ausfallen)\b
    `,
    rawLines`
      \bkönnen wir (?:das|es) [^.,!?\n]{0,40}(?:ver)?schieben\b|\b(?:muss|müssen) (?:[^.,!?\n]{1,40} )?absagen\b|
      (?:termin|treffen|meeting|gespräch|call|besprechung) fällt (?:[^.,!?\n]{1,30} )?aus\b|
      \bkann (?:ich )?(?:heute|morgen|am \w+tag) (?:leider |doch )*nicht(?: kommen| teilnehmen)?${noMore}|
      \bschaff(?:e|en) (?:(?:ich|wir) )?es (?:[^.,!?\n]{0,30} )?nicht\b
    `,
    rawLines`
      \b(?<!pas )(?:reporter|décaler|annuler|déplacer|repousser) (?:notre|le|la|ce|cette|l['’]) ?
      (?:rendez-vous|rdv|réunion|appel|entretien|visio)
    `,
    rawLines`
      \b(?:peut-on|pouvons-nous|pourrions-nous|pourrait-on) (?:décaler|reporter|repousser)
      (?! (?:la|le|les|l['’]) ?(?:livraison|commande|paiement))|
      \b(?:dois|devons) (?:[^.,!?\n]{1,20} )?annuler${noMore}|
      \bne (?:pourr(?:ai|ons)|peux|pouvons) pas (?:être présent|participer|assister|venir)
    `,
    rawLines`
      \b(?:aplazar|cambiar|mover|cancelar|posponer|reprogramar) (?:nuestr[oa]|la|el|esta) (?:reunión|llamada|cita|visita)|
      \bno podr(?:é|emos) (?:asistir|acudir|estar)(?!\p{L})
    `,
    rawLines`
      \b(?:spostare|rimandare|annullare|rinviare) (?:il nostro |la nostra |il |la |l['’])
      (?:appuntamento|riunione|incontro|chiamata|call)
    `,
    String.raw`(?:afspraak|vergadering|gesprek)\b(?![^.,!?\n]{0,40}\bniet )[^.,!?\n]{0,40} (?:verzetten|verplaatsen|afzeggen)\b`,
    String.raw`\bnew time proposed\b`,
  ].join('|'),
  'iu',
);

/** A received mail with its words, which are read only when somebody looks. */
export interface ReceivedMail {
  id: string;
  from: string;
  at: number;
  subject: string;
  /** Its calendar file says so. */
  isAgainst?: boolean;
  words(): string;
}

/** The newest mail in which one of these people asked to move the meeting; `mails` come newest first. */
export async function rescheduleMail(
  mails: Iterable<ReceivedMail>,
  people: People,
  since: number,
  until: number,
): Promise<RescheduleMail | null> {
  for (const { id, from, at, subject, isAgainst, words } of mails) {
    await pause();
    const domain = _domainFromEmail(from);
    const isTheirs = people.addresses.has(from) || (people.domains.has(domain) && !isFreeMail(domain));
    if (!isTheirs || !(at >= since && at <= until)) continue;
    // An answer bears the subject of what was asked before, and perhaps settled since.
    const own = replyPrefix.test(subject) ? '' : subject;
    const isOff = isAgainst || calledOffSubject.test(own);
    const said = isOff ? subject.trim() || 'Not at this time' : RESCHED.exec(`${own}\n${words()}`)?.[0];
    if (said)
      return { at, emailId: id, from, subject: subject.slice(0, 160), said: said.trim().slice(0, 80), date: new Date(at).toISOString() };
  }
  return null;
}

/** In place: a meeting that is given another time is no longer asked to move. */
export function noteMove(meeting: Activity, before: Activity, now: number): void {
  const [start, was] = [meeting, before].map(({ meetingStart = '' }) => Date.parse(meetingStart)) as [number, number];
  if (Number.isNaN(start) || Number.isNaN(was) || start === was) return;
  meeting.movedAt = new Date(now).toISOString();
  delete meeting.rescheduleMail;
  // The new time was what it waited for.
  if (before.outcome === 'rescheduled' && meeting.status !== 'done') delete meeting.outcome;
  // It was only taken for held: nobody has met yet.
  if (start <= now || meeting.status !== 'done' || meeting.heldVia !== 'auto') return;
  meeting.status = 'open';
  for (const field of ['outcome', 'heldVia', 'heldAt', 'completedAt'] as const) delete meeting[field];
}

/** When a meeting was given its time, where that is known. An invitation that came by mail may be read long after. */
function arrangedAt({ movedAt = '', createdAt = '', icsUid, meetingStart = '' }: Activity): string {
  const wasPlanned = !icsUid && createdAt < meetingStart;
  return wasPlanned && createdAt > movedAt ? createdAt : movedAt;
}

/** What was written before `arranged` is about an earlier time. */
export type AskedToMove = (accountId: string, meeting: Activity, arranged?: string) => Promise<RescheduleMail | null>;

/** Answers for one meeting after the other; mail is read once, for the first that needs it. */
export function makeAskedToMove(app: App, lookBack: number): AskedToMove {
  const { store, use, now, log } = app;
  let received: Promise<IndexedMail[]> | undefined;

  async function readReceived(): Promise<IndexedMail[]> {
    const since = new Date(now() - lookBack - leadTime - day).toISOString();
    const found: IndexedMail[] = [];
    try {
      await eachInSteps(await use(mailIndex).mails(), (mail) => {
        if (mail.at < since) return false;
        if (mail.dir === 'in' && !mail.drf) found.push(mail);
        return true;
      });
    } catch (error) {
      log(`[meetings] reading mail for reschedules: ${(error as Error).message}`);
    }
    return found;
  }
  function* opened(mails: readonly IndexedMail[], meeting: Activity): Generator<ReceivedMail> {
    const own = _ownMailIdentity(app.loadConfig());
    const guests = (JSON.stringify(meeting.attendees ?? []).match(everyAddress) ?? []).map((address) => address.toLowerCase());
    const others = new Set(guests.filter((one) => !own.emails.includes(one) && !own.domains.includes(_domainFromEmail(one))));
    // Whoever said at last that they come is held to nothing that they wrote before.
    const coming = new Set<string>();
    for (const { tbl, id, addr } of mails) {
      const mail = coming.has(addr) ? null : (store.get(tbl, id) as AnyMail | null);
      if (!mail || isOfOthers(mail.attachments ?? [], meeting)) continue;
      const said = answerIn(mail.attachments ?? [], meeting);
      if (said === 'coming') {
        coming.add(addr);
        continue;
      }
      if (others.size > 1 && (said === 'declined' || declinedSubject.test(mail.subject ?? ''))) continue;
      yield {
        id: mail.messageId || mail.id,
        from: firstAddress(addr),
        at: Date.parse(timeOf(mail)),
        subject: mail.subject ?? '',
        isAgainst: said !== '',
        words: () => ownWords(use(mailReading).wordsOf(mail)),
      };
    }
  }

  return async (accountId, meeting, arranged = arrangedAt(meeting)) => {
    const people = await whoFor(app, accountId, meeting);
    if (!people.addresses.size && !people.domains.size) return null;
    received ??= readReceived();
    const from = (await received).filter(({ addr }) => people.addresses.has(addr) || people.domains.has(_domainFromEmail(addr)));
    const since = Math.max((windowOf(meeting)?.start ?? 0) - leadTime, Date.parse(arranged) || 0);
    return rescheduleMail(opened(from, meeting), people, since, now());
  };
}
