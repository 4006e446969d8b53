import type { Config } from '#core/shared/config.ts';
import { startStandIn, type Given, type Received, type Routes, type StandIn } from './stand-in.ts';

/** A message in a folder of the mailbox. */
interface Message {
  id: string;
  folder: string;
  /** As it travelled; empty for one that Graph lists and can't give out. */
  source: string;
  /** Of a message in `drafts`. */
  subject?: string;
  toRecipients?: { emailAddress: { address: string } }[];
  isRead?: boolean;
  flag?: { flagStatus: string };
  receivedDateTime: string;
  lastModifiedDateTime: string;
}

/** Microsoft's sign-in, and one Outlook mailbox behind Graph. */
export interface Microsoft extends StandIn {
  settings: Config;
  messages: Map<string, Message>;
  put(message: Pick<Message, 'id' | 'source'> & Partial<Message>): void;
  /** What was sent from the mailbox. */
  sent: object[];
  /** What each call that sends or makes something is refused with. */
  refusal: Given | undefined;
}

const secondsLater = (count: number): string => new Date(Date.UTC(2026, 0, 1, 0, 0, count)).toISOString();

export async function startMicrosoft(): Promise<Microsoft> {
  const messages = new Map<string, Message>();
  let clock = 0;

  function list({ query }: Received, folder: string): Given {
    const since = /lastModifiedDateTime ge (\S+)/.exec(query.get('$filter') ?? '')?.[1] ?? '';
    const found = [...messages.values()].filter((message) => message.folder === folder && message.lastModifiedDateTime >= since).reverse();
    const from = Number(query.get('$skip') ?? 0);
    const end = from + Number(query.get('$top'));
    query.set('$skip', String(end));
    const value = found.slice(from, end).map((message) => ({ ...message, source: undefined }));
    // Graph's links name its own host, wherever it was asked.
    return { json: { value, ...(end < found.length && { '@odata.nextLink': `https://graph.microsoft.com/elsewhere?${query}` }) } };
  }
  function named(messageId: string): Given {
    const found = [...messages.values()].filter(({ source }) => source.includes(`Message-ID: ${messageId}\r\n`));
    return { json: { value: found.map(({ id }) => ({ id })) } };
  }
  function change(id: string, fields: Partial<Message>): Given | undefined {
    const message = messages.get(id);
    if (!message) return undefined;
    const changed = { ...message, ...fields, lastModifiedDateTime: secondsLater(++clock) };
    messages.delete(id);
    messages.set(changed.id, changed);
    return { json: { id: changed.id } };
  }
  function send({ message }: { message: object }): Given {
    microsoft.sent.push(message);
    return { status: 202 };
  }
  /** A draft that has left is in the Sent folder, under another id. */
  function sendDraft(id: string): Given | undefined {
    const draft = messages.get(id);
    if (draft?.folder !== 'drafts') return undefined;
    if (!draft.toRecipients?.length) return { status: 400, json: { error: { message: 'At least one recipient is required.' } } };
    change(id, { id: `${id}'`, folder: 'sentitems' });
    return send({ message: { ...draft, files: files.get(id) } });
  }
  function give(message: Message | undefined): Given | undefined {
    return message && (message.source ? { bytes: Buffer.from(message.source) } : { status: 500 });
  }
  /** The files of drafts that were put together here, by the draft's id; a large one comes in pieces. */
  const files = new Map<string, { name: string; bytes: Buffer }[]>();
  const tooLarge: Given = { status: 413, json: { error: { message: 'The request is larger than 4 MB.' } } };
  const isTooLarge = ({ bytes }: Received): boolean => bytes.length > 4 * 1024 * 1024;
  function makeDraft({ body }: Received): Given {
    const id = `draft ${++clock}`;
    const written = body.startsWith('{')
      ? (JSON.parse(body) as Partial<Message>)
      : { source: Buffer.from(body, 'base64').toString(), toRecipients: [{ emailAddress: { address: 'in the source' } }] };
    microsoft.put({ source: '', ...written, id, folder: 'drafts' });
    files.set(id, []);
    return { status: 201, json: { id } };
  }
  const routes: Routes = [
    // Somebody who is signed in already, and says yes.
    [
      /^GET \/[^/]+\/oauth2\/v2\.0\/authorize$/,
      ({ query }) => ({
        status: 302,
        headers: { location: `${query.get('redirect_uri')}?code=yes&state=${encodeURIComponent(query.get('state') ?? '')}` },
      }),
    ],
    [
      /^POST \/[^/]+\/oauth2\/v2\.0\/token$/,
      () => ({ json: { access_token: 'graph-access', refresh_token: 'graph-refresh', expires_in: 3600 } }),
    ],
    [/^GET \/v1\.0\/me$/, () => ({ json: { mail: null, userPrincipalName: 'Me@Quill.example' } })],
    [
      /^POST \/v1\.0\/me\/sendMail$/,
      (asked) => {
        if (microsoft.refusal ?? isTooLarge(asked)) return microsoft.refusal ?? tooLarge;
        const { body } = asked;
        return send(
          body.startsWith('{')
            ? (JSON.parse(body) as { message: object })
            : { message: { source: Buffer.from(body, 'base64').toString() } },
        );
      },
    ],
    [/^POST \/v1\.0\/me\/messages$/, (asked) => (isTooLarge(asked) ? tooLarge : makeDraft(asked))],
    [
      /^POST \/v1\.0\/me\/messages\/([^/]+)\/attachments$/,
      (asked, id) => {
        if (isTooLarge(asked)) return tooLarge;
        const { name, contentBytes } = JSON.parse(asked.body) as { name: string; contentBytes: string };
        files.get(id)?.push({ name, bytes: Buffer.from(contentBytes, 'base64') });
        return { status: 201 };
      },
    ],
    [
      /^POST \/v1\.0\/me\/messages\/([^/]+)\/attachments\/createUploadSession$/,
      ({ body }, id) => {
        const { AttachmentItem: item } = JSON.parse(body) as { AttachmentItem: { name: string } };
        files.get(id)?.push({ name: item.name, bytes: Buffer.alloc(0) });
        return { status: 201, json: { uploadUrl: `${standIn.url}/upload/${encodeURIComponent(id)}?ticket=1` } };
      },
    ],
    [
      /^PUT \/upload\/([^/]+)$/,
      (asked, id) => {
        const file = files.get(id)?.at(-1);
        const [, from, last, size] = /^bytes (\d+)-(\d+)\/(\d+)$/.exec(asked.headers['content-range'] ?? '') ?? [];
        if (microsoft.refusal || !file || asked.token || Number(from) !== file.bytes.length || isTooLarge(asked)) return { status: 400 };
        file.bytes = Buffer.concat([file.bytes, asked.bytes]);
        return { status: Number(last) + 1 === Number(size) ? 201 : 200 };
      },
    ],
    [/^DELETE \/v1\.0\/me\/messages\/([^/]+)$/, (_, id) => (messages.delete(id) ? { status: 204 } : undefined)],
    [
      /^POST \/v1\.0\/me\/onlineMeetings$/,
      () => microsoft.refusal ?? { status: 201, json: { id: 'meeting', joinWebUrl: 'https://teams.example/join' } },
    ],
    [/^POST \/v1\.0\/me\/messages\/([^/]+)\/send$/, (_, id) => microsoft.refusal ?? sendDraft(id)],
    [/^GET \/v1\.0\/me\/mailFolders\/([^/]+)\/messages$/, list],
    [
      /^GET \/v1\.0\/me\/mailFolders\/([^/]+)$/,
      (_, folder) => ({ json: { totalItemCount: [...messages.values()].filter((message) => message.folder === folder).length } }),
    ],
    [/^GET \/v1\.0\/me\/messages\/([^/]+)$/, (_, id) => (messages.has(id) ? { json: { id } } : undefined)],
    [/^GET \/v1\.0\/me\/messages$/, ({ query }) => named(/internetMessageId eq '(.*)'/.exec(query.get('$filter') ?? '')?.[1] ?? '')],
    [/^GET \/v1\.0\/me\/messages\/([^/]+)\/\$value$/, (_, id) => give(messages.get(id))],
    [/^PATCH \/v1\.0\/me\/messages\/([^/]+)$/, ({ body }, id) => change(id, JSON.parse(body) as Partial<Message>)],
    [
      /^POST \/v1\.0\/me\/messages\/([^/]+)\/move$/,
      ({ body }, id) => change(id, { id: `${id}'`, folder: (JSON.parse(body) as { destinationId: string }).destinationId }),
    ],
  ];
  const standIn = await startStandIn(routes);
  const microsoft: Microsoft = Object.assign(standIn, {
    sent: [],
    refusal: undefined,
    settings: { graphUrl: `${standIn.url}/v1.0`, microsoftSignInUrl: standIn.url },
    messages,
    put(message: Pick<Message, 'id' | 'source'> & Partial<Message>) {
      const at = secondsLater(++clock);
      messages.set(message.id, { folder: 'inbox', isRead: false, receivedDateTime: at, lastModifiedDateTime: at, ...message });
    },
  });
  return microsoft;
}
