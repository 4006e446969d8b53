import { service, type Service } from '#core/server/feature.ts';
import type { Refused } from '#core/shared/route.ts';
import type { DirectRoom } from '../shared/conversations.ts';

export interface Member {
  email?: string;
  name?: string;
  /** `inactive` for one who left. */
  status?: string;
  /** Manages the organization, and is not written to. */
  it?: boolean;
}
export interface Organization {
  members?: { [installId: string]: Member };
}
export interface Teammate {
  email: string;
  name: string;
  installId: string;
}
export interface Connection {
  withEmail?: string;
  /** `accepted` once both sides agreed. */
  status?: string;
  roomId?: string;
}

/** The way to other installs, which sharing provides. Without it no conversation can be begun. */
export interface ChatConnections {
  organization(): Organization | null;
  connections(): Connection[];
  /** The addresses that the user took off the chat's list. */
  removed(): string[];
  /** Makes the direct room. A teammate is connected at once, anybody else is asked. */
  connect(person: { email: string; name: string; team: boolean }): Promise<DirectRoom | Refused>;
}
export const chatConnections: Service<ChatConnections> = service('connections for the chat');
