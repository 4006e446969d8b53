import { route, type Route } from '#core/shared/route.ts';

/** One documented feature. */
export interface DocsRow {
  /** Its title. */
  t: string;
  /** The page of the documentation, and the panel of the screen that it tells of. */
  p: string;
  n: string;
  /** The section of that page. */
  s: string;
  /** How it is used, and how it works inside. */
  b: string;
  h: string;
}

/**
 * The rows of one page of `docs/help`. It begins with its name and `<!-- panel: KEY -->`; each second-level heading is a
 * section, whose last paragraph may begin with "Under the hood:".
 */
export function compileDocsPage(markdown: string): DocsRow[] {
  const [head = '', ...sections] = markdown.replaceAll('\r', '').split(/^## /m);
  const [p, n] = [/^# (.+)/m.exec(head)?.[1], /<!-- panel: (\S*) ?-->/.exec(head)?.[1]];
  if (!p || n === undefined) throw new Error(`a page of the documentation lacks its name or its panel: ${head.slice(0, 60)}`);
  return sections.map((section) => {
    const [s = '', ...lines] = section.split('\n');
    const [b = '', h = ''] = lines.join('\n').split(/^Under the hood:/m);
    return { t: `${p}: ${s}`, p, n, s, b: b.trim(), h: h.trim() };
  });
}

export interface SetupState {
  steps?: { done: boolean; title: string; detail?: string }[];
  done: number;
  total: number;
  /** Every step is done. */
  complete?: boolean;
  /** `open` is the key of the walkthrough that does it; any other step is done on a page. */
  next?: { title: string; why: string; ask: string; open?: string; at?: SetupPlace } | null;
  /** An AI can talk it through with the user. */
  talks?: boolean;
}
/** A page, and of the settings a tab with its part. */
export interface SetupPlace {
  page: string;
  tab?: string;
  sub?: string;
}
/** Answered by the setup guide, where the app has one. */
export const setupState: Route<object, { ok: true } & SetupState> = route('GET', '/api/onboarding/state');
