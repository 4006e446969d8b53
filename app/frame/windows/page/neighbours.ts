import type { ToCome } from '#core/page/to-come.ts';
import type { ShellBridge } from '#core/shared/shell.ts';

/** What the windows call of features that may be absent: the step is left out then. */
export interface Neighbours {}
export const neighbours: ToCome<Neighbours & ShellBridge> = window as unknown as ToCome<Neighbours & ShellBridge>;
