import type Database from 'better-sqlite3';
import { z } from 'zod';
import type { Shape } from '#core/server/feature.ts';
import type { Asked } from '#core/server/reply.ts';
import type { Method } from '#core/shared/route.ts';
import type { Caller, Callers } from './callers.ts';
import type { SendMail } from './mail.ts';

/** The one thing handed around in the cloud. */
export interface Cloud {
  /** One file for all services; each names its tables after itself. */
  db: Database.Database;
  /** Where people outside reach it, without a slash at its end. */
  address: string;
  callers: Callers;
  /** What an install's user has here follows them to the next address that they verify. */
  readdress(moved: Readdressed): void;
  /** A seat in an organization ended; whoever had it may have another. */
  leftOrganization(person: FormerMember): void;
  /** Who its mail is from, unless a mail says otherwise. */
  sender: string;
  /** Fails with a sentence where no SMTP server is set. */
  sendMail: SendMail;
  /** A page with a bundle of its own, as the build left it. */
  page(name: string): string;
  /** A setting of one service, such as a vendor's key: `setting('AI_KEY')` is the variable ZOVIRA_CLOUD_AI_KEY. */
  setting(name: string): string | undefined;
  now(): number;
  log(line: string): void;
  /** Repeats work, one run at a time; it never throws. */
  every(name: string, ms: number, work: () => unknown): void;
  close(): Promise<void>;
}

export interface Limits {
  /** The largest body taken, in bytes; 1 MB when absent. */
  maxBytes?: number;
  /** The body is no JSON: what is sent comes in the query, and the work reads the body itself. */
  rawBody?: boolean;
}

/** What is answered at one address; several operations share theirs and are told apart by the `op` that is sent. */
export interface Endpoint extends Limits {
  method: Method | 'PATCH';
  /** `:name` stands for a key of what is sent. */
  path: string;
  op?: string;
  /** What it takes beside the caller's proof. */
  sent: z.ZodType;
  /** Answers with an object, which leaves as JSON, or with a `Reply`. */
  work(given: Record<string, unknown>, cloud: Cloud, asked: Asked): unknown;
}
export type Place = Pick<Endpoint, 'method' | 'path' | 'op'> & Limits;

export interface Readdressed {
  from: string;
  to: string;
  installId: string;
}
export interface FormerMember {
  orgId: string;
  email: string;
}
/** Moves the rows of a table that belong to an address, whichever computer of its user they came from. */
export function movesWithAddress(table: string, column = 'owner'): string {
  return `UPDATE OR IGNORE ${table} SET ${column} = @to WHERE ${column} = @from`;
}
/** Moves those that belong to one computer. */
export function movesWithInstall(table: string): string {
  return `UPDATE OR IGNORE ${table} SET email = @to WHERE email = @from AND installId = @installId`;
}

/** How a service joins the cloud. */
export interface CloudService {
  /** Statements that make its tables where they are missing. */
  tables?: string;
  /** Statements over a `Readdressed`, for whatever belongs to an address. */
  readdress?: string[];
  /** Ends what somebody had here as a member of an organization. */
  leftOrganization?(person: FormerMember, cloud: Cloud): void;
  endpoints: Endpoint[];
  /** Called once the cloud listens. */
  start?(cloud: Cloud): void;
}

/** An expected refusal, from however deep: its sentence is the answer. */
export class Refusal extends Error {
  readonly status: number;
  readonly more: object;
  constructor(status: number, sentence: string, more: object = {}) {
    super(sentence);
    this.status = status;
    this.more = more;
  }
}

/** The place of one operation of a function. */
export function operation(path: string, op: string, limits: Limits = {}): Place {
  return { method: 'POST', path, op, ...limits };
}

/** What was sent as the schema has it, or a refusal that says what is wrong. */
export function checked<Sent>(schema: z.ZodType<Sent>, given: unknown): Sent {
  const sent = schema.safeParse(given);
  if (sent.success) return sent.data;
  // A sentence of our own is for whoever asks; what zod says needs the name of the field.
  throw new Refusal(
    400,
    sent.error.issues.map(({ path, message }) => (message.endsWith('.') ? message : `${path.join('.')}: ${message}`)).join('; '),
  );
}

function schemaOf<Sent>(shape: Shape<Sent> | z.ZodType<Sent>): z.ZodType<Sent> {
  return shape instanceof z.ZodType ? shape : (z.object(shape as z.ZodRawShape) as unknown as z.ZodType<Sent>);
}

/** For readers, mail programs and forms: whoever asks proves their right, if any is needed, by what they send. */
export function forAnyone<Sent>(
  place: Place,
  shape: Shape<Sent> | z.ZodType<Sent>,
  work: (sent: Sent, cloud: Cloud, asked: Asked) => unknown,
): Endpoint {
  const sent = schemaOf(shape);
  return { ...place, sent, work: (given, cloud, asked) => work(checked(sent, given), cloud, asked) };
}

/** For the app: `email` and `token` must be an address and an app token that was issued to it. */
export function forInstalls<Sent>(
  place: Place,
  shape: Shape<Sent> | z.ZodType<Sent>,
  work: (sent: Sent, cloud: Cloud, caller: Caller, asked: Asked) => unknown,
): Endpoint {
  const sent = schemaOf(shape);
  return {
    ...place,
    sent,
    work(given, cloud, asked) {
      const caller = cloud.callers.check(given);
      if (!caller) throw new Refusal(401, 'This install is not verified. Verify your email address in the settings, under My Info.');
      return work(checked(sent, given), cloud, caller, asked);
    },
  };
}
