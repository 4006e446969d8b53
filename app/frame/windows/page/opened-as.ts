export interface RecordName {
  type: string;
  id: string;
}

/** What a window was opened for, as its address says. */
export interface OpenedAs {
  /** The role by which the other windows know this one. */
  role: string;
  /** The page that a window beside the main one shows first. */
  panel?: string;
  record?: RecordName;
  /** The window has no room for anything but the composer. */
  composer?: { to: string; reply: string };
  /** The window is the chat alone. */
  dock?: true;
  /** A frame beside the page that shows this record and nothing else. */
  split?: RecordName;
}

/** Windows that were opened on a page of their own and without a role. */
const rolesOfPages: Record<string, string> = { inbox: 'inbox', chat: 'chat' };

export function recordName(text: string | null): RecordName | undefined {
  const [, type, id] = /^([^:]+):(.+)$/.exec(text ?? '') ?? [];
  return type && id ? { type, id } : undefined;
}

export function openedAs(search: string): OpenedAs {
  const given = new URLSearchParams(search);
  const split = recordName(given.get('zvsplit'));
  if (split) return { role: 'split', split };
  const dock = given.get('dock') === '1';
  const panel = given.get('zvwin') ?? (dock ? 'chat' : '');
  if (!panel) return { role: 'main' };
  const role = given.get('zvrole') || rolesOfPages[panel] || panel;
  const record = recordName(given.get('zvopen'));
  const composer = given.get('zvcompose') === '1' && { to: given.get('zvto') ?? '', reply: given.get('zvreply') ?? '' };
  return { role, panel, ...(record && { record }), ...(composer && { composer }), ...(dock && { dock }) };
}

export const here: OpenedAs = openedAs(location.search);
export const _zvWinFrame: boolean = here.panel !== undefined;
export const _zvInboxFrame: boolean = here.role === 'inbox';
export const _zvComposeFrame: boolean = here.composer !== undefined;
export const _zvSplitFrame: boolean = here.split !== undefined;
