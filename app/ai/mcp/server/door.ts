import type { App } from '#core/server/app.ts';
import { callerMark } from '#core/server/caller-mark.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { ToolDefinition } from '#ai/tools/shared/tool.ts';
import type { WaitingJob } from '#book/notes/shared/internal-routes.ts';
import { wall } from '#mail/filing/server/door.ts';
import { outsideMark } from '../shared/allow.ts';
import type { PromptTemplate } from '../shared/library.ts';
import type { JobKind } from '../shared/writing-jobs.ts';

/** Whether the running work is done for an outside assistant. */
export const isFromOutside = (): boolean => callerMark() === outsideMark;

/** Tells what is not on file for an outside assistant: the records of the user's own life. The app's own AI finds them by name. */
export async function keptFromOutside({ use }: App): Promise<(record: { id: string }) => boolean> {
  return isFromOutside() ? use(wall).errands() : () => false;
}

/** The tools of the servers that the user connected, named `mcp__<server>__<tool>`. */
export interface ConnectedTools {
  /** Starts the servers that don't run yet; one that fails contributes nothing. */
  tools(): Promise<ToolDefinition[]>;
  /** Gives the tool's text, and throws where it failed. */
  call(fullName: string, args?: object): Promise<string>;
  /** For the chat's system text: what could be connected and is not. May be empty. */
  hint(): string;
}
export const connectedTools: Service<ConnectedTools> = service('the tools of connected servers');

export interface OutsideWriting {
  /** Holds a piece of writing for the outside assistant, where the user has it write first; else null, and the caller writes. */
  _cfHold(kind: JobKind, entityId: string, label: string): Promise<WaitingJob | null>;
  /** Whether the assistant has saved this piece since that time: its text then stands, and the app's own is dropped. */
  savedSince(kind: JobKind, entityId: string, time: number): boolean;
}
export const outsideWriting: Service<OutsideWriting> = service('writing by an outside assistant');

/** What an installed pack brings for an outside assistant. */
export interface PromptPack {
  id: string;
  /** The record types that it installs. */
  presets?: readonly string[];
  version?: string | number;
  mcpPrompts?: readonly {
    name?: string;
    description?: string;
    arguments?: { name: string; description: string; required: boolean }[];
    template?: string;
  }[];
  /** Those that came with the app, for pack files from before they brought prompts. */
  ownPrompts?: readonly PromptTemplate[] | undefined;
}

declare module '#core/server/feature.ts' {
  interface ServerFeature {
    /** The packs that the feature knows; those that this install works in add their prompts to the assistant's. */
    promptPacks?(app: App): PromptPack[];
  }
}
