import type { Config } from '#core/shared/config.ts';
import { startStandIn, type Given, type Routes, type StandIn } from './stand-in.ts';

/** A message as the Gmail API gives it. */
interface Message {
  id: string;
  threadId?: string;
  labelIds: string[];
  internalDate?: string;
  payload: object;
}

interface CalendarEvent {
  id?: string;
  iCalUID?: string;
  status?: string;
  [field: string]: unknown;
}

/** Google's sign-in, one Gmail mailbox, one calendar and the directory of a company. */
export interface Google extends StandIn {
  settings: Config;
  /** Puts a message into the mailbox, or changes the labels of one that is there. */
  put(message: Message): void;
  labels(id: string): string[];
  files: Map<string, Buffer>;
  /** What stands on the calendar, as Google gives it; written by invitations, changes and answers too. */
  events: CalendarEvent[];
  /** How many events a page of the list has at most. */
  pageSize: number;
  /** What changed in the mailbox before this history id is told no more. */
  forgotten: number;
  busy: object[];
  /** The people of the company's directory, as Google gives them; or its refusal to share them. */
  directory: object[] | { status: number; message: string };
  /** What the token endpoint refuses a sign-in with. */
  refusal: string;
  /** What the user allows on the sign-in page, with blanks between. */
  allowed: string;
  /** The Gmail API is not switched on for the project. */
  isOff: boolean;
  /** Too much was asked of the calendar in a minute. */
  isThrottled: boolean;
  /** What was sent from the mailbox, with the conversation it was sent to. */
  sent: { source: string; threadId?: string }[];
}

const allowed = ['gmail.modify', 'calendar.readonly'].map((scope) => `https://www.googleapis.com/auth/${scope}`).join(' ');
const signedIn = { access_token: 'google-access', refresh_token: 'google-refresh', expires_in: 3600 };

const switchedOff: Given = {
  status: 403,
  json: {
    error: {
      message: 'Gmail API has not been used in project 1234 before or it is disabled.',
      status: 'PERMISSION_DENIED',
      errors: [{ reason: 'accessNotConfigured' }],
    },
  },
};

export async function startGoogle(email = 'me@gmail.com'): Promise<Google> {
  const messages = new Map<string, Message>();
  /** One entry a change; its number is the mailbox's history id. */
  const history: object[] = [];
  function newest(label: string | null, count: number, from: number): object {
    const found = [...messages.values()].filter(({ labelIds }) => !label || labelIds.includes(label)).reverse();
    const to = from + count;
    return { messages: found.slice(from, to).map(({ id }) => ({ id })), ...(to < found.length && { nextPageToken: String(to) }) };
  }

  function change(id: string, labelIds: string[]): Given | undefined {
    const message = messages.get(id);
    if (!message) return undefined;
    const before = message.labelIds;
    message.labelIds = labelIds;
    const changed = (labels: string[]): object[] => (labels.length ? [{ message: { id, labelIds }, labelIds: labels }] : []);
    history.push({
      labelsAdded: changed(labelIds.filter((label) => !before.includes(label))),
      labelsRemoved: changed(before.filter((label) => !labelIds.includes(label))),
    });
    return { json: { id, labelIds } };
  }
  function send(source: string, threadId?: string): Given | undefined {
    if (threadId && ![...messages.values()].some((message) => message.threadId === threadId)) return undefined;
    google.sent.push({ source, ...(threadId && { threadId }) });
    return { json: { id: `sent ${google.sent.length}`, threadId: threadId ?? 'new' } };
  }
  /** The event, changed when that is asked; a cancelled one takes no change. */
  function eventBy(id: string, change?: CalendarEvent): Given | undefined {
    const event = google.events.find((one) => one.id === id);
    if (!event) return undefined;
    if (change && event.status === 'cancelled') return { status: 410, json: { error: { message: 'Resource has been deleted' } } };
    return { json: Object.assign(event, change) };
  }
  const idToken = `.${Buffer.from(JSON.stringify({ email })).toString('base64url')}.`;
  const routes: Routes = [
    [
      /^POST \/token$/,
      () =>
        google.refusal
          ? { status: 400, json: { error: google.refusal, error_description: 'Bad Request' } }
          : { json: { ...signedIn, scope: google.allowed, id_token: idToken } },
    ],
    [
      /^POST \/gmail\/users\/me\/messages\/send$/,
      ({ body }) => {
        if (body.length > 5 * 1024 * 1024) return { status: 413, json: { error: { message: 'Request Entity Too Large' } } };
        const { raw, threadId } = JSON.parse(body) as { raw: string; threadId?: string };
        return send(Buffer.from(raw, 'base64url').toString(), threadId);
      },
    ],
    [
      /^POST \/upload\/gmail\/users\/me\/messages\/send$/,
      ({ body, headers }) => {
        const boundary = /^multipart\/related; boundary=(\S+)$/.exec(headers['content-type'] ?? '')?.[1];
        const [, thread = '', message = ''] = body.split(`--${boundary}`).map((part) => part.slice(part.indexOf('\r\n\r\n') + 4, -2));
        return send(message, (JSON.parse(thread) as { threadId?: string }).threadId);
      },
    ],
    [/^GET \/gmail\/users\/me\/profile$/, () => ({ json: { emailAddress: email, historyId: String(history.length) } })],
    [
      /^GET \/gmail\/users\/me\/messages$/,
      ({ query }) => ({ json: newest(query.get('labelIds'), Number(query.get('maxResults')), Number(query.get('pageToken') ?? 0)) }),
    ],
    [
      /^GET \/gmail\/users\/me\/history$/,
      ({ query }) => {
        const from = Number(query.get('startHistoryId'));
        return from < google.forgotten ? undefined : { json: { history: history.slice(from) } };
      },
    ],
    [
      /^GET \/gmail\/users\/me\/messages\/[^/]+\/attachments\/([^/]+)$/,
      (_, id) => ({ json: { data: google.files.get(id)?.toString('base64url') } }),
    ],
    [/^GET \/gmail\/users\/me\/messages\/([^/]+)$/, (_, id) => (messages.has(id) ? { json: messages.get(id)! } : undefined)],
    [/^POST \/gmail\/users\/me\/messages\/([^/]+)\/trash$/, (_, id) => change(id, ['TRASH'])],
    [
      /^POST \/gmail\/users\/me\/messages\/([^/]+)\/untrash$/,
      (_, id) =>
        change(
          id,
          google.labels(id).filter((label) => label !== 'TRASH'),
        ),
    ],
    [
      /^POST \/gmail\/users\/me\/messages\/([^/]+)\/modify$/,
      ({ body }, id) => {
        const { addLabelIds = [], removeLabelIds = [] } = JSON.parse(body) as { addLabelIds?: string[]; removeLabelIds?: string[] };
        return change(
          id,
          [...new Set([...google.labels(id), ...addLabelIds])].filter((label) => !removeLabelIds.includes(label)),
        );
      },
    ],
    [/^POST \/calendar\/freeBusy$/, () => ({ json: { calendars: { primary: { busy: google.busy } } } })],
    [
      /^GET \/calendar\/calendars\/primary\/events$/,
      ({ query }) => {
        const [uid, from] = [query.get('iCalUID'), Number(query.get('pageToken') ?? 0)];
        const isAsked = ({ status, iCalUID }: CalendarEvent): boolean =>
          uid ? iCalUID === uid : status !== 'cancelled' || query.has('showDeleted');
        const found = google.events.filter(isAsked);
        const to = from + Math.min(google.pageSize, Number(query.get('maxResults') ?? 250));
        return { json: { items: found.slice(from, to), ...(to < found.length && { nextPageToken: String(to) }) } };
      },
    ],
    [
      /^POST \/calendar\/calendars\/primary\/events$/,
      ({ body }) => {
        const { conferenceData, ...given } = JSON.parse(body) as CalendarEvent;
        const id = given.id ?? `event${google.events.length + 1}`;
        if (google.events.some((event) => event.id === id))
          return { status: 409, json: { error: { message: 'The requested identifier already exists.' } } };
        const links = {
          htmlLink: `https://calendar.google.com/${id}`,
          ...(conferenceData ? { hangoutLink: `https://meet.google.com/${id}` } : {}),
        };
        const event = { id, iCalUID: `${id}@google.com`, status: 'confirmed', ...given, ...links };
        google.events.push(event);
        return { json: event };
      },
    ],
    [/^GET \/calendar\/calendars\/primary\/events\/([^/]+)$/, (_, id) => eventBy(id)],
    [/^PATCH \/calendar\/calendars\/primary\/events\/([^/]+)$/, ({ body }, id) => eventBy(id, JSON.parse(body) as CalendarEvent)],
    [/^DELETE \/calendar\/calendars\/primary\/events\/([^/]+)$/, (_, id) => eventBy(id, { status: 'cancelled' })],
  ];
  routes.push([
    /^GET \/people\/people:listDirectoryPeople$/,
    ({ query }) => {
      const { directory, pageSize } = google;
      if (!Array.isArray(directory)) return { status: directory.status, json: { error: { message: directory.message } } };
      if (!query.get('readMask') || !query.get('sources'))
        return { status: 400, json: { error: { message: 'readMask and sources are required' } } };
      const from = Number(query.get('pageToken') ?? 0);
      const to = from + Math.min(pageSize, Number(query.get('pageSize') ?? 100));
      return { json: { people: directory.slice(from, to), ...(to < directory.length && { nextPageToken: String(to) }) } };
    },
  ]);
  const unknown = { status: 401, json: { error: { message: 'Invalid authentication credentials' } } };
  const standIn = await startStandIn(routes, ({ token, path }) => {
    // Whoever takes the permission back ends its tokens too.
    if ((!token || google.refusal) && path !== '/token') return unknown;
    if (google.isThrottled && path.startsWith('/calendar/')) return { status: 403, json: { error: { message: 'Rate Limit Exceeded' } } };
    return google.isOff && path.startsWith('/gmail/') ? switchedOff : undefined;
  });
  const google: Google = Object.assign(standIn, {
    settings: {
      googleTokenUrl: `${standIn.url}/token`,
      googleSignInUrl: `${standIn.url}/sign-in`,
      gmailUrl: `${standIn.url}/gmail`,
      googleCalendarUrl: `${standIn.url}/calendar`,
      googlePeopleUrl: `${standIn.url}/people`,
    },
    put(message: Message) {
      if (messages.has(message.id)) return void change(message.id, message.labelIds);
      messages.set(message.id, message);
      history.push({ messagesAdded: [{ message: { id: message.id, labelIds: message.labelIds } }] });
    },
    labels: (id: string) => messages.get(id)?.labelIds ?? [],
    files: new Map<string, Buffer>(),
    events: [],
    pageSize: 250,
    forgotten: 0,
    busy: [],
    directory: [],
    refusal: '',
    allowed,
    isOff: false,
    isThrottled: false,
    sent: [],
  });
  return google;
}
