import { z } from 'zod';
import type { Config, ConfigChange } from '#core/shared/config.ts';
import type { Method, Refused, Route } from '#core/shared/route.ts';
import type { App } from './app.ts';
import type { Openings } from './http/page.ts';
import type { Asked, Reply } from './reply.ts';
import type { Incoming, LinkChange, Write } from './store.ts';

/** What one feature asks of another; the type lives in the key alone. */
export interface Service<Type> {
  name: string;
  type?: Type;
}
export interface Provided {
  service: Service<unknown>;
  make(app: App): unknown;
}

/** One zod type for each key of `Sent`: a forgotten key would be dropped from every request without a word. */
export type Shape<Sent> = { [Key in keyof Sent]-?: z.ZodType<Sent[Key]> };

/** Who may ask, beyond a window of the app while the App Lock is open. */
export interface Access {
  /** Answers also while the App Lock is engaged. */
  whileLocked?: boolean;
  /** Lets in a request without the launch key that proves itself in another way, by a token or a single-use state. */
  admits?(asked: Asked, app: App): boolean;
  /** Pages of other sites may ask and read the answer; `admits` tells which requests. */
  anyOrigin?: boolean;
  /** The largest body taken, in bytes; 10 MB when absent. */
  maxBytes?: number;
  /** The body is no JSON: what is sent comes in the query, and the work reads the body with `readBody` or as a stream. */
  rawBody?: boolean;
}
export interface Answered extends Access {
  method: Method;
  path: string;
  sent: z.ZodType;
  work(sent: unknown, app: App, asked: Asked): unknown;
}

/**
 * Asked before the routes, in the order of the features; true when it wrote the answer.
 * Only for what must stand before a whole family of paths: a single path is a route.
 */
export interface Hook {
  whileLocked?: boolean;
  handle(asked: Asked, app: App): boolean | Promise<boolean>;
}

/**
 * What the configuration must know of a feature's keys. Places are written `key`, `key.inner` or `list[].field`;
 * a value in `secrets` is sealed on disk and never leaves the server.
 */
export interface ConfigRules {
  secrets?: string[];
  /** Whole objects that the page never sees, such as a sign-in's tokens; each text in them is sealed too. */
  withheld?: string[];
  /** Keys that this install makes for itself once and that nothing could restore: no save drops them. */
  mintedOnce?: string[];
  /** What keys read as where the file has nothing for them. */
  defaults?(config: Config, dataDir: string): Config;
  /** What a window sees beside its copy, such as the address of an account whose tokens are withheld. */
  forPage?(config: Config): Config;
  /** Cleans what a window sends to be saved, or takes out the keys that only a route of their own changes. */
  fromPage?(sent: ConfigChange, now: Config): ConfigChange;
}

export interface TableRules {
  /** Written in bulk by machines: no audit row, no write hook, no change notice. */
  unaudited?: string[];
  /** Audited, but no news to a window. */
  quiet?: string[];
  /** Large fields, by table, such as the bodies of mails: reads of many records leave them on disk until somebody looks. */
  heavy?: Record<string, string[]>;
  /** Fields, by table, whose value finds records without a look at the others. */
  indexed?: Record<string, string[]>;
  /** Changes on their way between installs: they name the records that they were made on, whatever is merged here meanwhile. */
  inTransit?: string[];
}

/**
 * Another program of the user's, which comes with a key of its own in the place of the launch key. That key opens these
 * routes and no others, and whoever shows it bears the mark, whatever the request says.
 */
export interface Guest {
  mark: string;
  key(app: App): string;
  routes: readonly Pick<Answered, 'method' | 'path'>[];
}

/** How a feature joins the server. */
export interface ServerFeature {
  services?: Provided[];
  routes?: Answered[];
  hooks?: Hook[];
  guest?: Guest;
  config?: ConfigRules;
  tables?: TableRules;
  /** Addresses of others from which the page may take something while this configuration stands. */
  pageOpenings?(config: Config): Openings;
  /** Gives a record its shape, in place, before it is stored; called for every table, in the order of the features. May throw a `Refusal`. */
  beforeWrite?(incoming: Incoming, app: App): void;
  /** Called after each audited write, in the order of the features; nobody waits for it and it can't fail the write. */
  onWrite?(write: Write, app: App): unknown;
  /** Called in the same way after two records were linked, or a link was taken away. */
  onLink?(change: LinkChange, app: App): unknown;
  /**
   * Removes the files that the feature keeps outside the data folder, when this computer is erased; gives their number. Its
   * records can still be read then, but nothing can be written any more.
   */
  erase?(app: App): number | Promise<number>;
  /** Called once the server listens: timers and boot jobs. */
  start?(app: App): void;
}

export function service<Type>(name: string): Service<Type> {
  return { name };
}

export function provide<Type>(key: Service<Type>, make: (app: App) => Type): Provided {
  return { service: key, make };
}

/** Joins a route to its work. What breaks the schema gets 400 and a sentence before any work. */
export function answer<Sent, Answer>(
  route: Route<Sent, Answer>,
  sent: Shape<Sent> | z.ZodType<Sent>,
  work: (sent: Sent, app: App, asked: Asked) => Answer | Refused | Reply | Promise<Answer | Refused | Reply>,
  access: Access = {},
): Answered {
  return {
    ...access,
    method: route.method,
    path: route.path,
    sent: sent instanceof z.ZodType ? sent : z.object(sent as z.ZodRawShape),
    work: work as Answered['work'],
  };
}
