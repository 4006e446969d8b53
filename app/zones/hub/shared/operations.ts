// What the app and the zone page ask of the rooms service, and what it answers beside `ok`.
import type { Act, ReaderMarks } from './acts.ts';
import type { ChatTurn } from './extras.ts';
import type { ZonePayload } from './payload.ts';

/** The `by` of an answer that the owner typed in the agent console. */
export const byConsole = 'console';
/** Marks an answer that the owner gave on the page of a partner whose app is connected. */
export const byOwner = 'owner';

interface Operation<Sent, Answer = object> {
  sent: Sent;
  answer: Answer;
}
type OfRoom<Sent = object, Answer = object> = Operation<{ room: string } & Sent, Answer>;

/** The record that a page was published from, for a computer that takes it over. */
export interface LocalRecord {
  id: string;
  entityType: string;
  entityId: string;
}
/** Proves that a page was the sender's, where the service was put back to a time before it; the page then returns on its link. */
export interface LostPage {
  previewKey: string;
  passwordSet: boolean;
  expiresAt: string;
}
/** What rides with a payload. An absent `passwordHash`, `expiresAt` or `ask` keeps what is stored; empty or null takes it away. */
export interface PublishOptions {
  local?: LocalRecord;
  /** The SHA-256 of the password, in hexadecimal. */
  passwordHash?: string;
  expiresAt?: string;
  ask?: object | null;
  /** What subscribers are told, in the place of the usual words. */
  notice?: { title: string; body: string };
  /** Subscribers are told nothing. */
  quiet?: boolean;
  /** The addresses of those who get a mail of their own about it, and need no notice. */
  told?: string[];
}
/** A colleague whom a reader suggested, and the owner approved from the mail about it. */
export interface TeammateOk {
  /** Of the reader's suggestion. */
  key: string;
  name: string;
  email: string;
  at: string;
}
export interface Pulled extends ReaderMarks {
  oks?: TeammateOk[];
  items?: Act[];
  /** There are later ones than these. */
  more?: boolean;
  /** When the page that readers see was published. */
  build?: string;
  /** Set by the app: acts up to this time raise no alert. */
  quietBefore?: string;
}
/** A file, named by the SHA-256 of its bytes. */
export interface FileName {
  h: string;
  mime: string;
}
/** `from` begins every picture's address; `to` reaches the same pictures with a pass, which never goes into a zone. */
export interface MediaPass {
  on: boolean;
  from: string;
  to: string;
}

export interface OwnerOperations {
  /** An empty `room` asks for a new one. */
  roomPublish: OfRoom<
    PublishOptions & { payload: ZonePayload; lost?: LostPage | undefined },
    { room?: string; previewKey?: string; passwordSet?: boolean; notified?: number }
  >;
  /** Takes the page down and keeps its token; `roomErase` leaves nothing. */
  roomDelete: OfRoom;
  roomErase: OfRoom;
  /** Also for a teammate who holds a grant. */
  roomActivity: OfRoom<{ since?: string; ownDigest?: boolean }, Pulled>;
  roomTakeOver: OfRoom<
    object,
    { payload: ZonePayload; meta: { local?: LocalRecord; previewKey: string; passwordSet: boolean; createdAt: string; updatedAt: string } }
  >;
  /** `once` names the sending, as for readers. */
  roomReply: OfRoom<{ name: string; text: string; once?: string }, { item: Act }>;
  roomActivityDelete: OfRoom<{ at: string; withAnswers?: boolean }>;
  roomLinkReset: OfRoom<{ refs?: string[] }, { reset: number }>;
  roomViewerEmail: OfRoom<{ ref: string; address: string }>;
  roomGrant: OfRoom<{ toEmail: string }>;
  roomRevoke: OfRoom<{ toEmail: string }>;
  /** Takes an erased person out of all of the owner's rooms, with what they said there. */
  roomForget: Operation<{ addresses: string[]; names: string[] }>;
  /** A file that a reader left. */
  roomDropGet: OfRoom<{ h: string }, { mime: string; b64: string }>;
  docHave: Operation<{ items: FileName[] }, { have: string[] }>;
  docPut: Operation<{ items: (FileName & { b64: string })[] }, { have: string[] }>;
  mediaHave: Operation<{ items: FileName[] }, { have: string[]; base: string }>;
  mediaPut: Operation<{ items: (FileName & { b64: string })[] }, { have: string[]; base: string }>;
  /** `inUse`: a page that the service holds shows it. */
  mediaList: Operation<object, { items: { h: string; ageMs: number; inUse: boolean }[] }>;
  mediaRemove: Operation<{ hs: string[] }, { removed: string[] }>;
  mediaPass: Operation<object, MediaPass>;
  /** With `rotate` the old address stops working. */
  agentLink: Operation<{ rotate?: boolean }, { url?: string }>;
}
export type OwnerOp = keyof OwnerOperations;
export type OwnerCall<Op extends OwnerOp> = { op: Op } & OwnerOperations[Op]['sent'];
export type OwnerAnswer<Op extends OwnerOp> = { ok: true } & OwnerOperations[Op]['answer'];

/** What every call of a reader's page may carry. */
export interface ReaderEnvelope {
  room: string;
  password?: string;
  ref?: string;
  /** The reader's reference, where `ref` is a form's. */
  viewer?: string;
  /** This browser, and this load of the page. */
  dev?: string;
  sid?: string;
  /** The owner's preview key. */
  pk?: string;
  /** Of the account that is signed in. */
  idToken?: string;
  /** Names one sending of an act: it is sent again under the same name where no answer came, and counts once. */
  once?: string;
}
/** Why a reader was not let in. */
export interface ReaderRefusal {
  ok: false;
  error: string;
  needPassword?: boolean;
  /** The zone is for accounts; `notOnRoom` when the one that is signed in is none of its readers. */
  needSignIn?: boolean;
  notOnRoom?: boolean;
  gone?: boolean;
  expired?: boolean;
  /** Of an expired zone. */
  title?: string;
  sharedBy?: ZonePayload['sharedBy'];
}
export interface RoomState {
  /** Left out when the page holds this build already. */
  payload?: ZonePayload;
  payloadUnchanged?: true;
  publishedAt: string;
  comments: { name: string; text: string; at: string; owner?: true }[];
  questions: { id: string; name: string; text: string; at: string; about?: string; parent?: string }[];
  answers: { qid: string; name: string; text: string; at: string }[];
  taskState: Record<string, { done: boolean; at: string; name: string }>;
  quoteState?: { fields: Record<string, string>; name: string; at: string; requested: boolean };
  /** Readers who have the zone open now. */
  live: number;
}
export type Delta = Pick<
  Act,
  'kind' | 'name' | 'label' | 'secs' | 'text' | 'about' | 'parent' | 'qid' | 'category' | 'to' | 'formTitle' | 'fields' | 'taskId' | 'done'
> & {
  /** Of `quote`: the numbers that the reader took out, and whether they ask for one. */
  cleared?: string[];
  request?: boolean;
};

export interface ReaderOperations {
  /** `have` is the build that the page holds, `tab` the label of the section in view. */
  roomGet: Operation<{ have?: string; tab?: string }, RoomState>;
  roomDelta: Operation<Delta, { at: string }>;
  roomDrop: Operation<{ name: string; mime: string; b64: string; about?: string; name_by?: string }, { h: string; at: string }>;
  /** A document that the page names by its hash. */
  roomDoc: Operation<{ h: string }, { mime: string; b64: string }>;
  roomIdentStart: Operation<{ email: string; name?: string }, { cooldown?: true }>;
  roomIdentVerify: Operation<{ email: string; code: string }, { ref: string; name: string }>;
  roomAsk: Operation<{ text: string; history?: ChatTurn[] }, { answer: string }>;
  roomSubscribe: Operation<{ email: string; name?: string }>;
  /** `day` is the reader's own, for sections that are shown from or until a day. */
  roomEmailMe: Operation<{ email: string; scope?: string; day?: string }>;
  roomPushKey: Operation<object, { enabled: boolean; key: string }>;
  roomPushSubscribe: Operation<{ sub: { endpoint: string; keys: { p256dh: string; auth: string } } }>;
  /** Ends the notifications of this zone alone. */
  roomPushLeave: Operation<{ endpoint: string }>;
}
