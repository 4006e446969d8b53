import { everyAddress } from '#core/shared/header-addresses.ts';
import type { BaseRecord } from '#core/shared/records.ts';

/** A sealed payload; every byte string is in base64. */
export interface Envelope {
  /** 2 when it was sealed for more than one key. */
  v: 1 | 2;
  /** The content key, wrapped for the first recipient. */
  k: string;
  /** The same for every recipient, by install. */
  ks?: Record<string, string>;
  iv: string;
  tag: string;
  data: string;
}

/** What one install sends to another. Each kind has fields of its own, which its receiver checks. */
export interface TransportRecord {
  kind: string;
  /** Chosen by the sender; one that is repeated means the same record. */
  id: string;
  toEmail: string;
  /** Stamped by the relay: the address is verified, the install is what the holder of that address calls it. */
  fromEmail?: string;
  fromInstallId?: string;
  fromName?: string;
  /** Stamped too: the addresses that this install had before. */
  fromWas?: string[];
  /** And those that another computer of the same person has since: this one has yet to verify them. */
  fromNow?: string[];
  /** The one install, and its key, that the record is for. */
  toInstallId?: string;
  toPub?: string;
  roomId?: string;
  e2e?: Envelope;
  /** Its key on the hub, once pulled. */
  _k?: string;
  /** It could not be opened here, and why. */
  _e2eSealed?: boolean;
  _e2eReason?: string;
  [field: string]: unknown;
}

/** What stays outside the seal. */
export const _E2E_ROUTING = ['id', 'kind', 'roomId', 'toEmail', 'toInstallId', 'fromEmail', 'fromInstallId', 'fromWas', 'fromNow'] as const;

export interface RecipientKey {
  installId: string;
  pub: string;
}

/** What is kept under an address's key: the install that published last, and every computer and phone of the address. */
export interface KeyNode extends Partial<RecipientKey> {
  at?: string;
  keys?: RecipientKey[];
}

/** A record that was handled here; `at` in milliseconds. */
interface Seen extends BaseRecord {
  at?: number;
}
/** A record that waits for its recipient's key. */
interface Held extends BaseRecord {
  record: TransportRecord;
  heldAt: number;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    transport_seen: Seen;
    e2e_outbox: Held;
  }
}

export function plainAddress(email: unknown): string {
  return typeof email === 'string' ? email.trim().toLowerCase() : '';
}

/** The one address that was typed, or copied with its name as mail programs write it. */
export function typedAddress(text: string): string {
  const [only, another] = new Set(text.toLowerCase().match(everyAddress));
  return only && !another ? only : plainAddress(text);
}
