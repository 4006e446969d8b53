import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import type { Delivery, SharedRoom } from '../shared/share-routes.ts';
import type { RecipientKey, TransportRecord } from '../shared/transport.ts';

export { decrypt, encrypt } from './sealing/cipher.ts';
export { _e2eOpen, _e2eSeal, _e2eUnwrap } from './sealing/envelope.ts';
export { _e2eEmailKey, isRsaKey, newKeyPair } from './sealing/key-pair.ts';
export { HubRefusal } from './transport/calls.ts';

/** A record that is shared with another. */
export interface SharedPart {
  type: string;
  record: AnyRecord;
}

export interface PullOptions {
  /** Also what was handled before. */
  all?: boolean;
  /** Now, however lately the hub was asked. */
  fresh?: boolean;
  /** From the database itself. */
  bypassProxy?: boolean;
  /** Opens the reports that are addressed to the owner's install. */
  ownerSecret?: string;
}

/** Carries sealed records to other installs, and brings in theirs. `_transportActive` tells whether it can. */
export interface Transport {
  /** Signs the record as this user's. It is `waiting` when its recipient has no key yet, and goes once they have. Throws a sentence. */
  shareHubPush(record: TransportRecord): Promise<{ waiting: boolean }>;
  /** The records for an address, opened where possible; none when the hub was asked a moment ago. Throws a sentence. */
  shareHubPull(address: string, options?: PullOptions): Promise<TransportRecord[]>;
  /** Pulls, and gives each new record to the feature of its kind. A timer does the same. Throws when the hub can't be reached. */
  takeIn(options?: Pick<PullOptions, 'fresh'>): Promise<void>;
  /** Where somebody was known by an address of before, as the cloud vouches, they are known by their new one from now on. */
  follow(sender: Pick<TransportRecord, 'fromEmail' | 'fromInstallId' | 'fromWas'>): Promise<void>;
  /** Makes the next pull come at once. */
  _hubPullWake(): void;
  /** The read-once ledger. */
  _transportSeen(): Promise<ReadonlySet<string>>;
  _transportMarkSeen(id: string): Promise<void>;
  /** Learns the services' addresses from the database when they are missing, or when forced. */
  _ensurePlatformConfig(force?: boolean): Promise<void>;
  /** One operation of the relay, as this install. Throws its sentence when it refuses. */
  ask<Answer extends object>(purpose: string, op: string, sent?: object): Promise<Answer>;
}
export const transport: Service<Transport> = service('the sharing transport');

/** How a feature receives one kind of record. */
export interface TransportKind {
  /**
   * Files an opened record. Only its routing fields are vouched for: check the rest, and whether `fromEmail` may send it.
   * It counts as handled on return, so this must bear being called twice; after a throw it comes again with the next pull.
   */
  take(record: TransportRecord, app: App): unknown;
}
export interface AddressMove {
  from: string;
  to: string;
  installId: string;
  isOwn: boolean;
}
declare module '#core/server/feature.ts' {
  interface ServerFeature {
    transportKinds?: Record<string, TransportKind>;
    /** Somebody reads another address now, as the relay vouches; `isOwn` where it is this user. */
    addressMoved?(moved: AddressMove, app: App): unknown;
    /** Takes over what the maker's services say to every install, each time that it is read. */
    platformNews?(node: Record<string, unknown>, app: App): unknown;
    /** What belongs to a record and is shared with it, such as the home of a listing. Documents go with their files. */
    sharedAlong?(type: string, record: AnyRecord, app: App): Promise<SharedPart[]>;
  }
}

export interface LastPull {
  at: string;
  /** Such as "2 minutes ago". */
  ago: string;
  /** -1 when unknown. */
  ms: number;
  installId?: string;
}

/** This install's key pair for shares, and the keys of others. */
export interface ShareKeys {
  /** Makes the pair where there is none; none is made while the App Lock is engaged. */
  _e2eEnsureKeys(): Promise<void>;
  /** Publishes the public half where colleagues look for it. Throws when it could not. */
  publish(): Promise<void>;
  /** The keys of an address's computers and phones, pins applied. Throws when they can't be read. */
  _e2eFetchPubKeys(address: string): Promise<RecipientKey[]>;
  /** Adds a phone's key to this address's, or takes it off; gives whether that was done. */
  _devPublishKey(deviceId: string, pub: string): Promise<boolean>;
  _devUnpublishKey(deviceId: string): Promise<boolean>;
  /** When an install of the address last looked for its shares. */
  _e2eLastPullAt(address: string): Promise<LastPull>;
}
export const shareKeys: Service<ShareKeys> = service('the keys of shares');

export interface ShareStamps {
  /** Notes on a note or an activity that it was put into a shared account, or taken out of it. Never fails the share. */
  _shareStampOrigin(entityType: string, originId: string, roomId: string, on: boolean): Promise<void>;
}
export const shareStamps: Service<ShareStamps> = service('the marks of what was shared');

/** What other features may do with the rooms that installs share. */
export interface SharedRoomDesk {
  /** Throws a refusal for a room that is gone or stopped. */
  live(roomId: string): SharedRoom;
  /** Sends a record to every other participant. What fails is logged, and tried again. */
  _fanoutRoomChange(room: SharedRoom, record: { kind: string; id?: string; [field: string]: unknown }): Promise<Delivery>;
  /** Sends one of the user's own rooms, as it is stored, to every other participant. */
  sendWhole(roomId: string): Promise<Delivery>;
  removeItem(roomId: string, nodeId: string): Promise<void>;
}
export const sharedRoomDesk: Service<SharedRoomDesk> = service('shared rooms');

export interface ReceivedShares {
  /** The only types whose records may be written from what another install sent. */
  _shareableTypes(): string[];
  /** Makes a record that was shared one of the user's own, or finds the one that matches. Throws a refusal for any other type. */
  adopt(entityType: string, payload: Fields, sharedBy: string): Promise<{ id: string; createdNew: boolean }>;
}
export const receivedShares: Service<ReceivedShares> = service('received shares');
