import type { ShellBridge } from '#core/shared/shell.ts';

/** What the desktop shell offers its windows; empty in a browser. */
export const bridge: Partial<ShellBridge> = window as Partial<ShellBridge>;
